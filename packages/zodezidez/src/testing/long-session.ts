// For benches: a long conversation, in which the model has read many files.
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Session from "../session/session.ts"
import { assistantMessage, userMessage } from "./session.ts"

/** In messages. */
export const LONG_SESSION = 1000

/**
 * Adds 500 turns of two messages each, a question and its answer, which makes the 1000 of
 * `LONG_SESSION`. The session must exist already.
 */
export const fillSession = Effect.fnUntraced(function* (sessionID: Session.SessionID, model: V1.User["model"]) {
  const sessions = yield* Session.Service
  // 18 characters, 30 times: each turn carries 540 characters of tool output.
  const output = "A line of a file.\n".repeat(30)
  const time = { start: 1, end: 2 }
  for (let n = 0; n < LONG_SESSION / 2; n++) {
    const user = userMessage(sessionID, { model })
    yield* sessions.addMessage(user, [{ type: "text", text: "Read this file and tell me what it does." }])
    const read = {
      status: "completed" as const,
      input: { filePath: "/a.ts" },
      title: "a.ts",
      output,
      metadata: {},
      time,
    }
    // The answer is built from its question's message and is marked as finished. Call IDs run from
    // `call_0` to `call_499`, so no two calls in the session share one.
    yield* sessions.addMessage(assistantMessage(user, { finish: "stop", time: { created: 1, completed: 2 } }), [
      { type: "step-start" },
      { type: "tool", tool: "read", callID: `call_${n}`, state: read },
      { type: "text", text: "It holds the same line over and over.", time },
    ])
  }
})
