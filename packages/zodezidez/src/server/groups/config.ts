// The configuration of a project, and the model providers that it sets up.
import * as ConfigV1 from "@zodezidez/core/v1/config/config"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Provider from "../../provider/provider.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * Names the project whose instance answers, for example by `directory`, which must be URL-encoded
 * as it holds a path.
 */
const query = WorkspaceRoutingQuery

/**
 * Reading and updating share one schema, so what a client reads has the same shape as what it may
 * send back. An update may name just the fields that change: `{ "username": "one" }` is a complete
 * payload. Saving also ends the event streams that follow the project, so clients have to connect
 * again afterwards. The providers have a path of their own below `/config` and a result type of
 * their own.
 */
export const ConfigApi = instanceApi(
  HttpApiGroup.make("config")
    .annotateMerge(OpenApi.annotations({ title: "config", description: "Experimental HttpApi config routes." }))
    .add(
      HttpApiEndpoint.get("get", "/config", {
        query,
        success: ConfigV1.Info.annotate({ description: "Get config info" }),
      }).annotateMerge(
        describe(
          "config.get",
          "Get configuration",
          "Retrieve the current ZodezIdez configuration settings and preferences.",
        ),
      ),
      HttpApiEndpoint.patch("update", "/config", {
        query,
        payload: ConfigV1.Info,
        success: ConfigV1.Info.annotate({ description: "Successfully updated config" }),
      }).annotateMerge(
        describe("config.update", "Update configuration", "Update ZodezIdez configuration settings and preferences."),
      ),
      HttpApiEndpoint.get("providers", "/config/providers", {
        query,
        success: Provider.ConfigProvidersResult.annotate({ description: "List of providers" }),
      }).annotateMerge(
        describe(
          "config.providers",
          "List config providers",
          "Get a list of all configured AI providers and their default models.",
        ),
      ),
    ),
)
