// Recognises a call that failed for its conversation: mostly because that doesn't fit the model's context window.
import { LLMError } from "./schema/errors.ts"
import { LLMEvent } from "./schema/events.ts"
import { mayBlameConversation } from "./utils/refusal-words.ts"

export { isContextOverflow } from "./utils/refusal-words.ts"

/** Takes whatever a call failed with or streamed. */
export const isContextOverflowFailure = (value: unknown): boolean => {
  if (value instanceof LLMError) {
    return value.reason._tag === "InvalidRequest" && value.reason.classification === "context-overflow"
  }
  return LLMEvent.is.providerError(value) && value.classification === "context-overflow"
}

/** Whether another conversation might be accepted. Takes the same. A 500 may pass, and compaction is no small price. */
export const mayBlameConversationFailure = (value: unknown, request: { readonly hasTools: boolean }): boolean => {
  if (LLMEvent.is.providerError(value)) return !value.retryable && mayBlameConversation(200, value.message, request)
  if (!(value instanceof LLMError) || value.reason._tag !== "InvalidRequest") return false
  const { response, body = "" } = value.reason.http ?? {}
  return response !== undefined && mayBlameConversation(response.status, body, request)
}
