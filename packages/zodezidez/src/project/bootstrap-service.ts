// Names the bootstrap apart from its implementation, so that the instance store does not import all that it starts.
import { Context, type Effect } from "effect"

export interface Interface {
  /** Prepares the current instance before anything else runs in it. */
  readonly run: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/InstanceBootstrap") {}
