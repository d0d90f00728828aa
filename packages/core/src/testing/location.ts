// What tests of a location's services need: a location over a directory, and an event service that writes down what is
// published.
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Envelope } from "@zodezidez/schema/event"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Effect, Layer } from "effect"
import type * as LayerNode from "../effect/layer-node.ts"
import * as Event from "../event.ts"
import * as Location from "../location.ts"

interface Place {
  /** The root of the project; the location's own directory unless given. */
  readonly project?: string
  readonly vcs?: Location.Interface["vcs"]
}

export const locationAt = (directory: string, { project = directory, vcs }: Place = {}): LayerNode.Replacement => {
  const place = {
    directory: AbsolutePath.make(directory),
    project: { id: ProjectID.global, directory: AbsolutePath.make(project) },
    vcs,
  }
  return [Location.node, Layer.succeed(Location.Service, { ...place, current: Effect.succeed(place) })]
}

export const recordEvents = () => {
  const events: Array<Pick<Envelope, "type" | "data" | "location">> = []
  const publish = ({ type }: { type: string }, data: unknown, options: Event.PublishOptions = {}) =>
    Effect.sync(() => {
      events.push({ type, data, location: options.location })
    })
  const service = Layer.succeed(Event.Service, { publish } as unknown as Event.Interface)
  const replacement: LayerNode.Replacement = [Event.node, service]
  return { events, replacement }
}
