// The stream of the events of one project's instance.
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * To the schema the whole stream is one string, so neither the OpenAPI document nor a generated
 * client learns the shape of a frame from here. The content type is what tells clients to read it
 * as server-sent events; with plain text an `EventSource` would refuse the connection.
 */
export const EventApi = instanceApi(
  HttpApiGroup.make("event")
    .annotateMerge(OpenApi.annotations({ title: "event", description: "Instance event stream route." }))
    .add(
      HttpApiEndpoint.get("subscribe", "/event", {
        query: WorkspaceRoutingQuery,
        success: Schema.String.pipe(HttpApiSchema.asText({ contentType: "text/event-stream" })),
      }).annotateMerge(describe("event.subscribe", "Subscribe to events", "Get events")),
    ),
)
