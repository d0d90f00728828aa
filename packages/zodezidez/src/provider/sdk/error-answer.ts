// Notices an answer with status 200 that is an error in place of a stream. The SDK packages would only tell that the
// stream has ended early.
import { APICallError } from "@ai-sdk/provider"
import { errorAnswerReader } from "@zodezidez/llm/utils/error-answer"
import { toldFailure } from "../error.ts"

/** The same answer, whose body fails at its end when all of it was an error. */
export const failingOnError = (response: Response, url: string): Response => {
  if (!response.ok || !response.body) return response
  const reader = errorAnswerReader()
  const body = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform: (chunk, stream) => {
        reader.add(chunk)
        stream.enqueue(chunk)
      },
      flush: (stream) => {
        const failure = toldFailure(reader.end(), url)
        if (failure) stream.error(new APICallError({ ...failure, requestBodyValues: {} }))
      },
    }),
  )
  return new Response(body, response)
}
