// Declares the routes for the server's stream of events.
import * as Event from "@zodezidez/schema/event"
import { ServerDefinitions } from "@zodezidez/schema/event-manifest"
import { Connected } from "@zodezidez/schema/server-event"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import { describe, titled } from "../declaration.ts"

/** The stream of the given events, and the schema of its frames. The first frame is always "server.connected". */
export const makeEventGroup = (definitions: ReadonlyArray<Event.AnyDefinition>) => {
  // Keyed by event type, which is what the lookup of `Connected.type` below relies on.
  const known = Event.latest(definitions)
  // The opening frame must be part of the union even when the caller's list leaves it out, but it
  // must not be there twice.
  const opening = known.has(Connected.type) ? [] : [Connected.annotate({ identifier: "V2Event.server.connected" })]
  // The cast gives up the exact event types, so that the union, and with it the group, has one
  // static type for every list of definitions.
  const members = [...known.values(), ...opening] as unknown as ReadonlyArray<Schema.Codec<Event.Envelope, unknown>>
  const schema = Schema.Union(members).annotate({ identifier: "V2Event" })
  const group = HttpApiGroup.make("server.event")
    .annotateMerge(titled("events", "Experimental event stream route."))
    .add(
      HttpApiEndpoint.get("event.subscribe", "/api/event", {
        success: HttpApiSchema.StreamSse({ data: schema }),
      }).annotateMerge(
        describe("v2.event.subscribe", "Subscribe to events", "Subscribe to native event payloads for the server."),
      ),
    )
  return { schema, group }
}

/**
 * The default pair, built at module load. The type of `EventGroup` is also what `makeApiFromGroup`
 * accepts.
 */
export const { schema: ZodezIdezEvent, group: EventGroup } = makeEventGroup(ServerDefinitions)
