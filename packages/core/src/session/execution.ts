// Schedules and stops the drains of sessions. Whoever composes a graph says where they run.
import { Context, type Effect } from "effect"
import * as LayerNode from "../effect/layer-node.ts"
import type { RunError } from "./runner.ts"
import type { ID } from "./schema.ts"

export interface Interface {
  readonly active: Effect.Effect<ReadonlySet<ID>>
  /** Joins the running drain, or starts one that takes a turn whether or not a prompt waits. Ends as the drain ends. */
  readonly resume: (sessionID: ID) => Effect.Effect<void, RunError>
  /** Never waits for the drain. */
  readonly wake: (sessionID: ID) => Effect.Effect<void>
  /** Ends after the drain. */
  readonly interrupt: (sessionID: ID) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SessionExecution") {}

export const node = LayerNode.unbound(Service, "global")
