// Answers the routes for the model providers of a location.
import * as Catalog from "@zodezidez/core/catalog"
import { ProviderNotFoundError } from "@zodezidez/protocol/errors"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"
import { withoutSecrets } from "../without-secrets.ts"

export const ProviderHandler = HttpApiBuilder.group(Api, "server.provider", (handlers) =>
  handlers.handleAll({
    "provider.list": Effect.fnUntraced(function* () {
      const catalog = yield* Catalog.Service
      return (yield* catalog.provider.available()).map(withoutSecrets)
    }, response),
    "provider.get": Effect.fnUntraced(function* ({ params: { providerID } }) {
      const catalog = yield* Catalog.Service
      const provider = yield* catalog.provider.get(providerID)
      if (!provider)
        return yield* new ProviderNotFoundError({ providerID, message: `Provider not found: ${providerID}` })
      return yield* response(Effect.succeed(withoutSecrets(provider)))
    }),
  }),
)
