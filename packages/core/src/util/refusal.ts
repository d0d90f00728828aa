// Finds the words with which a model's provider has refused a request, where others have wrapped them, and what they mean.
import { isPlainObject } from "./merge.ts"

export { isContextOverflow, isTemplateRefusal, mayBlameConversation } from "@zodezidez/llm/utils/refusal-words"

const parse = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Gemini answers with a list that holds one error. */
const unlisted = (body: string) => {
  const parsed = parse(body)
  return Array.isArray(parsed) && isPlainObject(parsed[0]) ? JSON.stringify(parsed[0]) : body
}

const inside = (value: unknown, key: string) => (isPlainObject(value) ? value[key] : undefined)

/** What the status should have been of an error that came with "OK", as the whole answer or in its first event. */
const ownStatus = (body: string) => {
  const [, code] = /"code"\s*:\s*"?([45]\d\d)\b/.exec(body) ?? []
  return code ? Number(code) : /"type"\s*:\s*"server_error"/.test(body) ? 500 : 400
}

export const refusalStatus = (answered: number, body: string) => (answered === 200 ? ownStatus(body) : answered)

/** The provider's own error answer, of the one that came. A router keeps it in `error.metadata.raw`. */
export const ownRefusal = (body: string): string => {
  const answer = unlisted(body)
  const raw = ["error", "metadata", "raw"].reduce(inside, parse(answer))
  if (isPlainObject(raw)) return JSON.stringify(raw)
  return typeof raw === "string" && raw.trim() ? unlisted(raw) : answer
}
