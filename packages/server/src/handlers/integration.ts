// Answers the routes for the integrations of a location, and signing in to them.
import * as Integration from "@zodezidez/core/integration"
import { InvalidRequestError } from "@zodezidez/protocol/errors"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"

const use = <A>(
  operation: (
    integration: Integration.Interface,
  ) => Effect.Effect<A, Integration.AuthorizationError | Integration.CodeRequiredError>,
) =>
  Effect.mapError(Integration.Service.use(operation), ({ _tag }) =>
    _tag === "Integration.CodeRequired"
      ? new InvalidRequestError({ message: "Authorization code is required", kind: "integration_code_required" })
      : new InvalidRequestError({ message: "Authentication failed", kind: "integration_authorization" }),
  )

export const IntegrationHandler = HttpApiBuilder.group(Api, "server.integration", (handlers) =>
  handlers.handleAll({
    "integration.list": () => response(use(({ list }) => list())),
    "integration.get": ({ params }) => response(use(({ get }) => get(params.integrationID))),
    "integration.connect.key": ({ params, payload }) =>
      use(({ connection }) => connection.key({ ...params, ...payload })),
    "integration.connect.oauth": ({ params, payload }) =>
      response(use(({ connection }) => connection.oauth({ ...params, ...payload }))),
    "integration.attempt.status": ({ params }) => response(use(({ attempt }) => attempt.status(params.attemptID))),
    "integration.attempt.complete": ({ params, payload }) =>
      use(({ attempt }) => attempt.complete({ ...params, ...payload })),
    "integration.attempt.cancel": ({ params }) => use(({ attempt }) => attempt.cancel(params.attemptID)),
  }),
)
