// What a refusal says against the request itself. All other failures teach nothing, whatever words they quote.
import { isContextOverflow, isTemplateRefusal, mayBlameConversation } from "@zodezidez/core/util/refusal"
import { refusalMessage, toldIn } from "./endpoint.ts"

/** A 404 is OpenRouter's when no server of a model takes the request. */
const ABOUT_REQUESTS = [400, 404, 415, 422]

/** That of an error that came with status 200. */
const ownStatus = (words: string) => {
  const [, code] = /"code":"?([45]\d\d)\b/.exec(words) ?? []
  return code ? Number(code) : words.includes('"type":"server_error"') ? 500 : 400
}

export interface Complaint {
  readonly words: string
  /** The chat has outgrown the model's context. That is left to the agent server, which compacts it. */
  readonly isTooLong: boolean
  /** Another chat might be accepted. */
  readonly mayBlameChat: boolean
}

/** Nothing when it is about something else. */
export const complaintIn = (answerStatus: number, refusal: string, hasTools: boolean): Complaint | undefined => {
  // Written anew, JSON has no escapes within words and no line breaks between its values.
  const words = JSON.stringify(toldIn(refusal)) ?? refusal
  const status = answerStatus === 200 ? ownStatus(words) : answerStatus
  const isTooLong = isContextOverflow(refusalMessage(status, words))
  const counts = isTooLong || (status === 500 ? isTemplateRefusal(words) : ABOUT_REQUESTS.includes(status))
  if (!counts) return undefined
  return { words, isTooLong, mayBlameChat: mayBlameConversation(status >= 500 ? 400 : status, words, { hasTools }) }
}
