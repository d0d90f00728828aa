// Routes that concern the whole server, whatever the project.
import * as ConfigV1 from "@zodezidez/core/v1/config/config"
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, rootApi } from "../declaration.ts"

/**
 * `healthy` can only be true. A server that is not well shows it by failing to answer, not by
 * sending false.
 */
export const GlobalHealth = Schema.Struct({ healthy: Schema.Literal(true), version: Schema.String })

/**
 * Without a target the latest version is meant.
 */
export const GlobalUpgradeInput = Schema.Struct({ target: optional(Schema.String) })

/**
 * A failed upgrade is an ordinary answer too, as the route declares no error. Clients must look at
 * `success` and not at the HTTP status: true comes with the version, false with the text of the
 * error.
 */
export const GlobalUpgradeResult = Schema.Union([
  Schema.Struct({ success: Schema.Literal(true), version: Schema.String }),
  Schema.Struct({ success: Schema.Literal(false), error: Schema.String }),
])
export type GlobalUpgradeResult = typeof GlobalUpgradeResult.Type

/**
 * No route here takes a routing query, which is what sets the configuration and dispose routes
 * apart from their namesakes for one project. The event stream differs in its frames as well: here
 * an event sits under `payload`, as in `{ "payload": { "type": "test" } }`, while `/event` has
 * `type` and `properties` at the top. Code that reads one stream cannot be pointed at the other
 * unchanged. The configuration has the same schema as that of a project.
 */
export const GlobalApi = rootApi(
  HttpApiGroup.make("global")
    .annotateMerge(OpenApi.annotations({ title: "global", description: "Global server routes." }))
    .add(
      HttpApiEndpoint.get("health", "/global/health", {
        success: GlobalHealth.annotate({ description: "Health information" }),
      }).annotateMerge(describe("global.health", "Get health", "Get health information about the ZodezIdez server.")),
      HttpApiEndpoint.get("event", "/global/event", {
        success: Schema.String.pipe(HttpApiSchema.asText({ contentType: "text/event-stream" })),
      }).annotateMerge(
        describe(
          "global.event",
          "Get global events",
          "Subscribe to global events from the ZodezIdez system using server-sent events.",
        ),
      ),
      HttpApiEndpoint.get("configGet", "/global/config", {
        success: ConfigV1.Info.annotate({ description: "Get global config info" }),
      }).annotateMerge(
        describe(
          "global.config.get",
          "Get global configuration",
          "Retrieve the current global ZodezIdez configuration settings and preferences.",
        ),
      ),
      HttpApiEndpoint.patch("configUpdate", "/global/config", {
        payload: ConfigV1.Info,
        success: ConfigV1.Info.annotate({ description: "Successfully updated global config" }),
      }).annotateMerge(
        describe(
          "global.config.update",
          "Update global configuration",
          "Update global ZodezIdez configuration settings and preferences.",
        ),
      ),
      HttpApiEndpoint.post("dispose", "/global/dispose", {
        success: Schema.Boolean.annotate({ description: "Global disposed" }),
      }).annotateMerge(
        describe(
          "global.dispose",
          "Dispose instance",
          "Clean up and dispose all ZodezIdez instances, releasing all resources.",
        ),
      ),
      HttpApiEndpoint.post("upgrade", "/global/upgrade", {
        payload: GlobalUpgradeInput,
        success: GlobalUpgradeResult.annotate({ description: "Upgrade result" }),
      }).annotateMerge(
        describe(
          "global.upgrade",
          "Upgrade zodezidez",
          "Upgrade zodezidez to the specified version or latest if not specified.",
        ),
      ),
    ),
)
