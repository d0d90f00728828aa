// A failure that the provider reports inside its stream, as the event that tells the reader of it.
import { isContextOverflow } from "../../provider-error.ts"
import type { LLMEvent } from "../../schema/events.ts"
import { isRecord } from "../../utils/record.ts"
import { encodeJson } from "../shared.ts"

type ProviderError = Extract<LLMEvent, { readonly type: "provider-error" }>

export const providerError = (message: string, overflow: boolean): ProviderError => ({
  type: "provider-error",
  message,
  ...(overflow && { classification: "context-overflow" }),
})

/** The `error` member of a chunk: a record with a message, or with some providers the bare text. */
export const chunkError = (error: unknown): LLMEvent => {
  const { message, code } = isRecord(error) ? error : { message: error, code: undefined }
  const text = typeof message === "string" && message ? message : encodeJson(error)
  return providerError(text, code === "context_length_exceeded" || isContextOverflow(text))
}
