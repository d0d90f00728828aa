// What clients hand to the server: credentials of model providers, and lines for its log.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Auth from "../../auth/index.ts"
import { describe, rootApi, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * Shared by setting and removing, which have the same path and differ only in the method. A
 * provider is any string here, so an unknown name passes the schema.
 */
const params = { providerID: Schema.String }
/**
 * The description ends up in the OpenAPI document; the answer itself is a bare boolean.
 */
const done = (description: string) => Schema.Boolean.annotate({ description })

/**
 * A level outside these four fails to decode, so "trace" never reaches the handler. `extra` may be
 * left out, but must be a JSON object when it is there.
 */
export const LogInput = Schema.Struct({
  service: Schema.String.annotate({ description: "Service name for the log entry" }),
  level: Schema.Literals(["debug", "info", "error", "warn"]).annotate({ description: "Log level" }),
  message: Schema.String.annotate({ description: "Log message" }),
  extra: optional(JsonMap.annotate({ description: "Additional metadata for the log entry" })),
})

/**
 * The credential routes take no project: what is set there is addressed by provider alone. Only
 * the log route accepts the routing query, although it too is declared on the root.
 */
export const ControlApi = rootApi(
  HttpApiGroup.make("control")
    .annotateMerge(OpenApi.annotations({ title: "control", description: "Control plane routes." }))
    .add(
      HttpApiEndpoint.put("authSet", "/auth/:providerID", {
        params,
        payload: Auth.Info,
        success: done("Successfully set authentication credentials"),
      }).annotateMerge(describe("auth.set", "Set auth credentials", "Set authentication credentials")),
      HttpApiEndpoint.delete("authRemove", "/auth/:providerID", {
        params,
        success: done("Successfully removed authentication credentials"),
      }).annotateMerge(describe("auth.remove", "Remove auth credentials", "Remove authentication credentials")),
      HttpApiEndpoint.post("log", "/log", {
        query: WorkspaceRoutingQuery,
        payload: LogInput,
        success: done("Log entry written successfully"),
      }).annotateMerge(
        describe("app.log", "Write log", "Write a log entry to the server logs with specified level and metadata."),
      ),
    ),
)
