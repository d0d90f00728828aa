// What a refusal says against the request itself. All other failures teach nothing, whatever words they quote.
import { isContextOverflow, isTemplateRefusal, mayBlameConversation } from "@zodezidez/core/util/refusal"
import { refusalMessage, toldIn } from "./endpoint.ts"

/** A 404 is OpenRouter's when no server of a model takes the request. */
const ABOUT_REQUESTS = [400, 404, 415, 422]

export interface Complaint {
  readonly words: string
  /** The chat has outgrown the model's context. That is left to the agent server, which compacts it. */
  readonly isTooLong: boolean
  /** Another chat might be accepted. */
  readonly mayBlameChat: boolean
}

interface Circumstances {
  readonly hasTools: boolean
  /** It came each time that the request was made. */
  readonly isLasting?: boolean
}

/** Nothing when it is about something else. */
export const complaintIn = (
  status: number,
  refusal: string,
  { hasTools, isLasting = false }: Circumstances,
): Complaint | undefined => {
  // Written anew, JSON has no escapes within words and no line breaks between its values.
  const words = JSON.stringify(toldIn(refusal)) ?? refusal
  const isTooLong = isContextOverflow(refusalMessage(status, words))
  const isRefused = status === 500 ? isLasting || isTemplateRefusal(words) : ABOUT_REQUESTS.includes(status)
  if (!isTooLong && !isRefused) return undefined
  return { words, isTooLong, mayBlameChat: mayBlameConversation(status, words, { hasTools }) }
}
