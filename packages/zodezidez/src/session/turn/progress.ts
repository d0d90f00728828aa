// Whether a session's newest prompt has its answer.
import { byCreation } from "@zodezidez/schema/order"
import type * as V1 from "@zodezidez/schema/v1/session"
import type { Latest } from "../message/history.ts"

const isTool = (part: V1.Part) => part.type === "tool"

const isInterrupted = ({ state }: V1.ToolPart) => state.status === "error" && state.metadata?.interrupted === true

/** The calls of a message whose results the model still has to see. */
const openCalls = (parts: ReadonlyArray<V1.Part>) =>
  parts.filter(isTool).filter((part) => !part.metadata?.providerExecuted && !isInterrupted(part))

/** Some servers name calls as the reason for every end, also where there are none. */
const isMereText = (parts: ReadonlyArray<V1.Part>) =>
  !parts.some(isTool) && parts.some((part) => part.type === "text" && part.text.trim() !== "")

/** A prompt that arrived while the newest answer was being written is older than that, and still waits for its own. */
export const isAnswered = (history: ReadonlyArray<V1.WithParts>, { user, assistant }: Latest): boolean => {
  if (!user || !assistant?.finish) return false
  const parts = history.find(({ info }) => info.id === assistant.id)?.parts ?? []
  if (assistant.finish === "tool-calls" && !isMereText(parts)) return false
  // An answer in a given form is itself a call.
  const isComplete = assistant.structured !== undefined || openCalls(parts).length === 0
  return isComplete && !isNewer(history, user, assistant)
}

/** Whether a prompt came after the one that an answer is for. */
export const isNewer = (history: ReadonlyArray<V1.WithParts>, user: V1.User, { parentID, ...answer }: V1.Assistant) => {
  const parent = history.find(({ info }) => info.id === parentID)?.info
  return byCreation(user, parent ?? answer) > 0
}

/** A call that the model will never hear of again, since its answer was complete without it. */
export const findOrphan = (history: ReadonlyArray<V1.WithParts>, { assistant }: Latest): V1.ToolPart | undefined =>
  history
    .find(({ info }) => info.id === assistant?.id)
    ?.parts.filter(isTool)
    .find(isInterrupted)

/** Puts each answer behind the prompt that it is for, where another prompt came before the answer was begun. */
export const inTurns = (history: ReadonlyArray<V1.WithParts>): ReadonlyArray<V1.WithParts> => {
  const places = new Map(history.map(({ info }, place) => [info.id, place]))
  const turnOf = ({ info }: V1.WithParts) =>
    (info.role === "assistant" ? places.get(info.parentID) : undefined) ?? places.get(info.id)!
  return history.toSorted((a, b) => turnOf(a) - turnOf(b))
}
