// The frame of a streamed answer in both protocols: warnings first, raw events when asked for, and an error part for an
// event that can't be read. What the events mean is known to a reader, which is made for the one call.
import type { LanguageModelV3FinishReason, LanguageModelV3StreamPart, SharedV3Warning } from "@ai-sdk/provider"
import type { ParseResult } from "@ai-sdk/provider-utils"

export type Emit = (part: LanguageModelV3StreamPart) => void

export interface Reader<Event> {
  /** Reports a failure that doesn't end the stream. */
  fail(error: unknown): void
  /** Throwing fails the stream. */
  read(event: Event): void
  end(): void
}

export const UNFINISHED: LanguageModelV3FinishReason = { unified: "other", raw: undefined }
export const FAILED: LanguageModelV3FinishReason = { unified: "error", raw: undefined }

export const partStream = <Event>(
  events: ReadableStream<ParseResult<Event>>,
  call: { readonly warnings: Array<SharedV3Warning>; readonly includeRawChunks: boolean | undefined },
  makeReader: (emit: Emit) => Reader<Event>,
): ReadableStream<LanguageModelV3StreamPart> => {
  let reader: Reader<Event>
  return events.pipeThrough(
    new TransformStream<ParseResult<Event>, LanguageModelV3StreamPart>({
      start(parts) {
        reader = makeReader((part) => parts.enqueue(part))
        parts.enqueue({ type: "stream-start", warnings: call.warnings })
      },
      transform(event, parts) {
        if (call.includeRawChunks) parts.enqueue({ type: "raw", rawValue: event.rawValue })
        if (event.success) reader.read(event.value)
        else reader.fail(event.error)
      },
      flush: () => reader.end(),
    }),
  )
}
