// Cuts the body of an answer into frames, each of which is one event of the provider.
import type { Stream } from "effect"
import { createParser } from "eventsource-parser"
import type { LLMError } from "../schema/errors.ts"
import { answerReader } from "../utils/answer-reader.ts"
import { transduce } from "./transduce.ts"

export interface Framing<Frame = unknown> {
  readonly id: string
  readonly frame: (bytes: Stream.Stream<Uint8Array, LLMError>) => Stream.Stream<Frame, LLMError>
}

/**
 * Server-sent events, of which only the data counts: names, ids and the `retry` field are ignored. What came in their
 * place is read as one event.
 */
export const sse: Framing<string> = {
  id: "sse",
  frame: (bytes) =>
    transduce(bytes, () => {
      const decoder = new TextDecoder()
      const answer = answerReader()
      let frames: Array<string> = []
      const parser = createParser({
        onEvent: ({ data }) => {
          if (data !== "" && data !== "[DONE]") frames.push(data)
        },
      })
      return {
        read: (chunk, output: Array<string>) => {
          frames = output
          parser.feed(decoder.decode(chunk, { stream: true }))
          return answer.add(chunk)
        },
        end: () => {
          const event = answer.end()
          return event ? [JSON.stringify(event.error ? { type: "error", ...event } : event)] : []
        },
      }
    }),
}
