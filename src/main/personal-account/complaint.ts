// What a refusal says against the request itself. All other failures teach nothing, whatever words they quote.
import { refusalMessage, toldIn } from "./endpoint.ts"

/** A 404 is OpenRouter's when no server of a model takes the request. */
const ABOUT_REQUESTS = [400, 404, 415, 422]

/**
 * llama.cpp gives 500 for what a chat template refuses and for a picture without its projector, and Ollama passes that
 * on. Any other 5xx tells of the server. Its own words stand at the beginning, before anything that it quotes.
 */
const LLAMA = new RegExp(
  [
    "^-+\\nWhile executing",
    "^.+ at row \\d+, column \\d+:\\n",
    "^[\\w ,]*roles must alternate",
    "^assistant response prefill",
    "^image input is not supported",
    "^[\\w ]*missing data required for image input",
  ].join("|"),
  "i",
)

/** That of an error that came with status 200. */
const ownStatus = (words: string) => {
  const [, code] = /"code":"?([45]\d\d)\b/.exec(words) ?? []
  return code ? Number(code) : words.includes('"type":"server_error"') ? 500 : 400
}

/** Nothing when it is about something else. */
export const complaintIn = (answerStatus: number, refusal: string): string | undefined => {
  // Written anew, JSON has no escapes within words and no line breaks between its values.
  const words = JSON.stringify(toldIn(refusal)) ?? refusal
  const status = answerStatus === 200 ? ownStatus(words) : answerStatus
  const counts = status >= 500 ? LLAMA.test(refusalMessage(status, words)) : ABOUT_REQUESTS.includes(status)
  return counts ? words : undefined
}
