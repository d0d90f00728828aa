// Answers that nobody is writing any more, because the server that did so is gone: their tool calls would look busy for
// ever. Clients see them closed at once. They are stored that way when the session's next work begins, since until then
// another server may still be at it.
import * as Database from "@zodezidez/core/database"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import type * as Snapshot from "../snapshot/index.ts"
import { missingPatch } from "./abandoned-patch.ts"
import { closeInterrupted } from "./message/interrupted.ts"
import * as MessageV2 from "./message-v2.ts"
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

/** Closes abandoned answers in the store, for a session whose work belongs to the caller, and gives the messages anew. */
export const settle = Effect.fnUntraced(function* (
  messages: Messages,
): Effect.fn.Return<Messages, never, Database.Service | Session.Service | Snapshot.Service> {
  const { db } = yield* Database.Service
  const sessions = yield* Session.Service

  const close = Effect.fnUntraced(function* (
    { info: { id: messageID, sessionID } }: V1.WithParts,
    patch?: Snapshot.Patch,
  ) {
    // Read again: work that was cancelled a moment ago may just have written its last words.
    const current = yield* MessageV2.get({ sessionID, messageID })
    const closed = closeInterrupted(current)
    if (closed === current) return current
    for (const [index, part] of closed.parts.entries()) {
      if (part !== current.parts[index]) yield* sessions.updatePart(part)
    }
    const parts = [...closed.parts]
    if (patch) {
      parts.push(
        yield* sessions.updatePart({ id: V1.PartID.ascending(), sessionID, messageID, type: "patch", ...patch }),
      )
    }
    yield* sessions.updateMessage(closed.info)
    return { ...closed, parts }
  })

  return yield* Effect.forEach(messages, (message) =>
    closeInterrupted(message) === message
      ? Effect.succeed(message)
      : Effect.flatMap(missingPatch(message), (patch) =>
          Effect.orDie(db.transaction(() => close(message, patch), { behavior: "immediate" })),
        ),
  )
})
