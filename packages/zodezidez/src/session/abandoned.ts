// Answers that nobody is writing any more, because the server that did so is gone: their tool calls would look busy for
// ever. Clients see them closed at once. They are stored that way when the session's next work begins, since until then
// another server may still be at it.
import * as Database from "@zodezidez/core/database"
import * as StepChanges from "@zodezidez/core/snapshot/step-changes"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Snapshot from "../snapshot/index.ts"
import { closeInterrupted } from "./message/interrupted.ts"
import * as MessageV2 from "./message-v2.ts"
import { statesOf } from "./processor/step-snapshots.ts"
import * as SessionRunState from "./run-state.ts"
import * as Session from "./session.ts"

type Messages = ReadonlyArray<V1.WithParts>

/** Reads messages of a session as clients should see them. */
export const view = Effect.fnUntraced(function* <P extends { readonly items: Messages }, E, R>(
  sessionID: SessionID,
  read: Effect.Effect<P, E, R>,
) {
  const runs = yield* SessionRunState.Service
  const isIdle = Effect.isSuccess(runs.assertNotBusy(sessionID))
  // An answer that was still being written when it was read has not been abandoned, even if it is complete by now.
  const wasIdle = yield* isIdle
  const page = yield* read
  return wasIdle && (yield* isIdle) ? { ...page, items: page.items.map(closeInterrupted) } : page
})

/** Makes patches of what a step's tools have changed, where nobody was left to do so. */
const storePatches = Effect.fnUntraced(function* (message: V1.WithParts) {
  const start = message.parts.find((part) => part.type === "step-start" && part.changes !== undefined)
  if (start?.type !== "step-start") return message
  const sessions = yield* Session.Service
  const states = statesOf(yield* Snapshot.Service)
  const { changes = [], ...fields } = start
  const { messageID, sessionID } = fields
  const patches: Array<V1.Part> = []
  const left: Array<StepChanges.Change> = []
  for (const change of changes) {
    const settled = yield* StepChanges.settle(change, states)
    if (!settled) left.push(change)
    else if (settled.files.length + settled.kept.length > 0) {
      const ids = { id: V1.PartID.ascending(), sessionID, messageID }
      const { snapshot: hash, until } = change
      patches.push(yield* sessions.updatePart({ ...ids, type: "patch", hash, until, ...settled }))
    }
  }
  const stored = yield* sessions.updatePart(left.length > 0 ? { ...fields, changes: left } : fields)
  return { ...message, parts: [...message.parts.map((part) => (part === start ? stored : part)), ...patches] }
})

/** Closes abandoned answers in the store, for a session whose work belongs to the caller, and gives the messages anew. */
export const settle = Effect.fnUntraced(function* (
  messages: Messages,
): Effect.fn.Return<Messages, never, Database.Service | Session.Service | Snapshot.Service> {
  const { db } = yield* Database.Service
  const sessions = yield* Session.Service

  const close = Effect.fnUntraced(function* ({ info: { id: messageID, sessionID } }: V1.WithParts) {
    // Read again: work that was cancelled a moment ago may just have written its last words.
    const current = yield* MessageV2.get({ sessionID, messageID })
    const closed = closeInterrupted(current)
    for (const [index, part] of closed.parts.entries()) {
      if (part !== current.parts[index]) yield* sessions.updatePart(part)
    }
    if (closed !== current) yield* sessions.updateMessage(closed.info)
    return closed
  })

  return yield* Effect.forEach(
    messages,
    Effect.fnUntraced(function* (message) {
      if (closeInterrupted(message) !== message) {
        message = yield* Effect.orDie(db.transaction(() => close(message), { behavior: "immediate" }))
      }
      return yield* storePatches(message)
    }),
  )
})
