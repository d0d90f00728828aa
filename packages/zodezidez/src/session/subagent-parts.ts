// What subagents have done stands in sessions of their own. A revert takes it back with the calls that gave them the tasks.
import { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Schema } from "effect"

type Parts = ReadonlyArray<V1.Part>

interface Task {
  readonly sessionID: SessionID
  readonly start: number
}

const isSessionID = Schema.is(SessionID)

const taskOf = (part: V1.Part): Task | undefined => {
  if (part.type !== "tool" || part.tool !== "task" || part.state.status === "pending") return undefined
  const { metadata, time } = part.state
  const sessionID = metadata?.sessionId
  return isSessionID(sessionID) ? { sessionID, start: time.start } : undefined
}

/**
 * Puts behind each task what the subagent has done for it, up to the next task in the same session. `read` gives the messages
 * of a session.
 */
export const withSubagents = <E, R>(
  parts: Parts,
  read: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<V1.WithParts>, E, R>,
  above: ReadonlyArray<SessionID> = [],
): Effect.Effect<Parts, E, R> =>
  Effect.gen(function* () {
    const tasks = parts.map(taskOf)
    const all: Array<V1.Part> = []
    for (const [index, part] of parts.entries()) {
      all.push(part)
      const task = tasks[index]
      // A session that works for itself is none of ours.
      if (!task || above.includes(task.sessionID)) continue
      const { sessionID, start } = task
      const later = tasks.flatMap((it) => (it?.sessionID === sessionID && it.start > start ? [it.start] : []))
      const end = Math.min(...later)
      const done = (yield* read(sessionID)).filter(({ info: { time } }) => time.created >= start && time.created < end)
      all.push(
        ...(yield* withSubagents(
          done.flatMap((message) => message.parts),
          read,
          [...above, sessionID],
        )),
      )
    }
    return all
  })
