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

/** The provider's own error answer, of the one that came. A router keeps it in `error.metadata.raw`. */
export const ownRefusal = (body: string): string => {
  const answer = unlisted(body)
  const raw = ["error", "metadata", "raw"].reduce(inside, parse(answer))
  if (isPlainObject(raw)) return JSON.stringify(raw)
  return typeof raw === "string" && raw.trim() ? unlisted(raw) : answer
}
