// What the server says about itself on the event streams.
import { Schema } from "effect"
import { define, ID, inventory } from "./event.ts"

/** The first frame of every stream. */
export const Connected = define({ type: "server.connected", schema: {} })

/** Every project instance was disposed. */
export const Disposed = define({ type: "global.disposed", schema: {} })

export const Definitions = inventory(Connected, Disposed)

/** The last frame of a project's stream. It is only sent, never published as an event. */
export const InstanceDisposed = Schema.Struct({
  id: ID,
  type: Schema.Literal("server.instance.disposed"),
  properties: Schema.Struct({ directory: Schema.String }),
}).annotate({ identifier: "Event.server.instance.disposed" })
export type InstanceDisposed = typeof InstanceDisposed.Type
