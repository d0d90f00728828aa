// Closes what was still open in an answer when its work ended early: because the user stopped it, or because the server
// that was writing it is gone.
import type * as SessionV1 from "@zodezidez/schema/v1/session"

type Part = SessionV1.Part

/** Gives the part itself when it is closed already. */
export const closePart = <P extends Part>(part: P, at: number): P | SessionV1.ToolPart => {
  if (part.type === "text" || part.type === "reasoning") {
    return part.time && part.time.end === undefined ? { ...part, time: { ...part.time, end: at } } : part
  }
  return part.type === "tool" ? closeToolPart(part, at) : part
}

/** `interrupted` marks a call that needs no answer of the model. */
export const closeToolPart = (part: SessionV1.ToolPart, at: number): SessionV1.ToolPart => {
  const { state } = part
  if (state.status === "completed" || state.status === "error") return part
  const { metadata, time } = state.status === "running" ? state : { metadata: undefined, time: { start: at } }
  return {
    ...part,
    state: {
      status: "error",
      input: state.input,
      error: "Tool execution aborted",
      metadata: { ...metadata, interrupted: true },
      time: { start: time.start, end: Math.max(time.start, at) },
    },
  }
}

const timesOf = (part: Part): ReadonlyArray<number | undefined> => {
  const time = part.type === "tool" && part.state.status !== "pending" ? part.state.time : "time" in part && part.time
  return time ? Object.values(time) : []
}

/**
 * The answer as it stands when nobody is writing it any more; the message itself when it is complete. The last sign of
 * work in it counts as its end. It gets no `finish`, so the session's next run goes on from it.
 */
export const closeInterrupted = (message: SessionV1.WithParts): SessionV1.WithParts => {
  const { info, parts } = message
  if (info.role !== "assistant" || info.time.completed !== undefined) return message
  const at = Math.max(info.time.created, ...parts.flatMap(timesOf).filter((time) => time !== undefined))
  return {
    info: { ...info, time: { ...info.time, completed: at } },
    parts: parts.map((part) => closePart(part, at)),
  }
}
