// Declares the routes for the integrations of a location, and signing in to them.
import { optional } from "@zodezidez/schema/base"
import * as Integration from "@zodezidez/schema/integration"
import { response } from "@zodezidez/schema/location"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"
import { InvalidRequestError } from "../errors.ts"

/**
 * Declares how a client discovers integrations and signs in to them. A key is handed over in a
 * single request. OAuth takes several: the connect route starts an attempt and returns it, the
 * status route is polled with the attempt's id, and the attempt then ends through completion or
 * cancellation. The routes fall into two families by what their path names, an integration or an
 * attempt, and each family spreads its own shared parameters.
 */
const integration = { params: { integrationID: Integration.ID }, query }
/**
 * Attempts are addressed by their own id, without the integration, so a client has to keep that id
 * between requests. The location query still goes along.
 */
const attempt = { params: { attemptID: Integration.AttemptID }, query }
/**
 * Both ways to connect take the same optional label.
 */
const label = optional(Schema.String)

/**
 * The paths do not collide: `/api/integration/attempt/a1` has one segment more than
 * `/api/integration/:integrationID` can match. Getting one integration declares no error; its
 * value is optional instead, so an answer may come without one. Connecting with a key, completing
 * and cancelling declare no success schema and answer without a body. The three routes with a
 * payload can also fail with status 400 through `InvalidRequestError`.
 */
export const IntegrationGroup = HttpApiGroup.make("server.integration")
  .annotateMerge(titled("integrations", "Integration discovery and authentication routes."))
  .add(
    HttpApiEndpoint.get("integration.list", "/api/integration", {
      query,
      success: response(Schema.Array(Integration.Info)),
    }).annotateMerge(
      describe(
        "v2.integration.list",
        "List integrations",
        "Retrieve available integrations and their authentication methods.",
      ),
    ),
    HttpApiEndpoint.get("integration.get", "/api/integration/:integrationID", {
      ...integration,
      success: response(optional(Integration.Info)),
    }).annotateMerge(
      describe("v2.integration.get", "Get integration", "Retrieve one integration and its authentication methods."),
    ),
    HttpApiEndpoint.post("integration.connect.key", "/api/integration/:integrationID/connect/key", {
      ...integration,
      payload: Schema.Struct({ key: Schema.String, label }),
      error: InvalidRequestError,
    }).annotateMerge(
      describe(
        "v2.integration.connect.key",
        "Connect with key",
        "Run a key authentication method and store the resulting credential.",
      ),
    ),
    HttpApiEndpoint.post("integration.connect.oauth", "/api/integration/:integrationID/connect/oauth", {
      ...integration,
      payload: Schema.Struct({ methodID: Integration.MethodID, inputs: Integration.Inputs, label }),
      success: response(Integration.Attempt),
      error: InvalidRequestError,
    }).annotateMerge(
      describe(
        "v2.integration.connect.oauth",
        "Begin OAuth connection",
        "Start an OAuth attempt and return the authorization details.",
      ),
    ),
    HttpApiEndpoint.get("integration.attempt.status", "/api/integration/attempt/:attemptID", {
      ...attempt,
      success: response(Integration.AttemptStatus),
    }).annotateMerge(
      describe(
        "v2.integration.attempt.status",
        "Get OAuth attempt status",
        "Poll the current status of an OAuth attempt.",
      ),
    ),
    HttpApiEndpoint.post("integration.attempt.complete", "/api/integration/attempt/:attemptID/complete", {
      ...attempt,
      payload: Schema.Struct({ code: optional(Schema.String) }),
      error: InvalidRequestError,
    }).annotateMerge(
      describe(
        "v2.integration.attempt.complete",
        "Complete OAuth connection",
        "Complete a code-based OAuth attempt and store the resulting credential.",
      ),
    ),
    HttpApiEndpoint.delete("integration.attempt.cancel", "/api/integration/attempt/:attemptID", {
      ...attempt,
    }).annotateMerge(
      describe(
        "v2.integration.attempt.cancel",
        "Cancel OAuth connection",
        "Cancel an OAuth attempt and release its resources.",
      ),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
