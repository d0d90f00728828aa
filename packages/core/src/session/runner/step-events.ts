// Publishes the events of one step, and starts the step with the first of them: a call that is refused for its size and
// repeated after a compaction leaves no empty message behind.
import type { AnyDefinition } from "@zodezidez/schema/event"
import type * as Model from "@zodezidez/schema/model"
import { Step } from "@zodezidez/schema/session-event"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime, Effect } from "effect"
import type * as Event from "../../event.ts"

export interface StepInput {
  readonly sessionID: SessionID
  readonly agent: string
  readonly model: Model.Ref
  /** Gives the project's files before the step. The step, and so its first tool, waits for it. */
  readonly snapshot: Effect.Effect<string | undefined>
}

export type Emit = <D extends AnyDefinition>(
  definition: D,
  data: Omit<D["data"]["Type"], "sessionID" | "assistantMessageID" | "timestamp">,
) => Effect.Effect<void>

export const make = (events: Pick<Event.Interface, "publish">, { sessionID, ...input }: StepInput) => {
  let id: SessionMessage.ID | undefined

  const start = Effect.gen(function* () {
    if (id) return id
    id = SessionMessage.ID.create()
    const snapshot = yield* input.snapshot
    yield* events.publish(Step.Started, {
      ...input,
      snapshot,
      sessionID,
      assistantMessageID: id,
      timestamp: yield* DateTime.now,
    })
    return id
  })

  const emit: Emit = Effect.fnUntraced(function* (definition, data) {
    const assistantMessageID = id ?? (yield* start)
    yield* events.publish(definition, { sessionID, assistantMessageID, timestamp: yield* DateTime.now, ...data })
  })

  return { start, emit, hasStarted: () => id !== undefined }
}
