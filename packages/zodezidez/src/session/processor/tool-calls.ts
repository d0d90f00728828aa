// The tool calls of one message, from their first sign to their result. The tools report on their own while the stream
// goes on, so every change starts from the stored part.
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { PartID } from "@zodezidez/schema/v1/session"
import { Deferred, Effect } from "effect"
import { closeToolPart } from "../message/interrupted.ts"
import type * as Session from "../session.ts"
import type { ToolOutput } from "./record.ts"
import { completedState, failedState } from "./tool-output.ts"

interface Entry {
  readonly partID: SessionV1.PartID
  readonly done: Deferred.Deferred<void>
}

interface Sign {
  readonly id: string
  readonly name: string
  readonly providerExecuted?: boolean | undefined
}

type Change = (part: SessionV1.ToolPart) => SessionV1.ToolPart

/** How long a tool that was told to stop may take to hand in its result. */
const GRACE_PERIOD = 250

/** In milliseconds. Rules answer sooner, and need no record. */
const SHORTEST_WAIT = 500

/** Asks the user about a call. Its time is its own, so it begins later by as long as the answer takes. */
export const awaitAnswer =
  (update: (callID: string, change: Change) => Effect.Effect<unknown>, callID: string) =>
  <A, E, R>(question: Effect.Effect<A, E, R>) =>
    Effect.suspend(() => {
      const asked = Date.now()
      const postpone = Effect.suspend(() => {
        const now = Date.now()
        if (now - asked < SHORTEST_WAIT) return Effect.void
        return update(callID, (part) => {
          if (part.state.status !== "running") return part
          const start = Math.min(now, part.state.time.start + now - asked)
          return { ...part, state: { ...part.state, time: { start } } }
        })
      })
      return Effect.ensuring(question, postpone)
    })

export const make = (session: Session.Interface, message: Pick<SessionV1.Assistant, "id" | "sessionID">) => {
  const { sessionID, id: messageID } = message
  const entries = new Map<string, Entry>()

  const readToolCall = Effect.fn("SessionProcessor.readToolCall")(function* (callID: string) {
    const entry = entries.get(callID)
    if (!entry) return undefined
    const part = yield* session.getPart({ sessionID, messageID, partID: entry.partID })
    if (part?.type === "tool") return part
    entries.delete(callID)
    return undefined
  })

  const settleToolCall = Effect.fn("SessionProcessor.settleToolCall")(function* (callID: string) {
    const entry = entries.get(callID)
    entries.delete(callID)
    if (entry) yield* Deferred.succeed(entry.done, undefined)
  })

  const updateToolCall = Effect.fn("SessionProcessor.updateToolCall")(function* (callID: string, change: Change) {
    const part = yield* readToolCall(callID)
    return part && (yield* session.updatePart(change(part)))
  })

  /** Gives a call its final state, unless it has one already. */
  const finish = Effect.fnUntraced(function* (
    callID: string,
    state: (running: SessionV1.ToolStateRunning, end: number) => SessionV1.ToolState,
  ) {
    const part = yield* readToolCall(callID)
    if (part?.state.status !== "running") return false
    yield* session.updatePart({ ...part, state: state(part.state, Date.now()) })
    yield* settleToolCall(callID)
    return true
  })

  return {
    updateToolCall,

    ensureToolCall: Effect.fn("SessionProcessor.ensureToolCall")(function* ({ id, name, providerExecuted }: Sign) {
      const known = yield* readToolCall(id)
      if (known) {
        if (!providerExecuted || known.metadata?.providerExecuted) return
        yield* session.updatePart({ ...known, metadata: { ...known.metadata, providerExecuted: true } })
        return
      }
      const part: SessionV1.ToolPart = {
        id: PartID.ascending(),
        sessionID,
        messageID,
        type: "tool",
        tool: name,
        callID: id,
        state: { status: "pending", input: {}, raw: "" },
        ...(providerExecuted && { metadata: { providerExecuted: true } }),
      }
      entries.set(id, { partID: part.id, done: Deferred.makeUnsafe() })
      yield* session.updatePart(part)
    }),

    completeToolCall: Effect.fn("SessionProcessor.completeToolCall")(function* (callID: string, output: ToolOutput) {
      yield* finish(callID, (running, end) => completedState(running, output, end))
    }),

    /** Tells whether the call was still running. */
    failToolCall: Effect.fn("SessionProcessor.failToolCall")((callID: string, error: unknown) =>
      finish(callID, (running, end) => failedState(running, error, end)),
    ),

    /** For calls whose parts are gone. */
    forget: () => entries.clear(),

    /** Waits a moment for the tools that still run, and closes the calls that stay open. */
    close: Effect.gen(function* () {
      const pending = [...entries.values()].map(({ done }) => Effect.timeoutOption(Deferred.await(done), GRACE_PERIOD))
      yield* Effect.all(pending, { concurrency: "unbounded" })
      for (const callID of entries.keys()) {
        yield* updateToolCall(callID, (part) => closeToolPart(part, Date.now()))
      }
      entries.clear()
    }),
  }
}
