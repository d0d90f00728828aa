// Gives the SDK packages a stream that ends as they want it, where the server's own doesn't. Of an error in place of the
// stream they would only tell that it has ended early.
import { setTimeout as sleep } from "node:timers/promises"
import { APICallError } from "@ai-sdk/provider"
import { answerReader } from "@zodezidez/llm/utils/answer-reader"
import { toldFailure } from "../error.ts"

interface Request {
  readonly url: string
  /** Else the answer is meant to be in one piece. */
  readonly isStream: boolean
}

/** For how long a complete answer may leave its body open. An end that comes in time keeps the connection in use. */
const GRACE_MS = 200

const encoder = new TextEncoder()

/** The same answer, whose body fails at its end when all of it was an error. */
export const mendedAnswer = (response: Response, { url, isStream }: Request): Response => {
  if (!response.ok || !response.body) return response
  const source = response.body.getReader()
  const reader = answerReader()
  const finish = (stream: ReadableStreamDefaultController<Uint8Array>) => {
    const event = reader.end()
    const failure = toldFailure(event, url)
    if (failure) return stream.error(new APICallError({ ...failure, requestBodyValues: {} }))
    if (event && isStream) stream.enqueue(encoder.encode(`\n\ndata: ${JSON.stringify(event)}\n\n`))
    stream.close()
  }
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (stream) => {
        const { done, value } = await source.read()
        if (value) stream.enqueue(value)
        const isComplete = !done && reader.add(value)
        if (isComplete) await Promise.race([source.read().catch(() => {}), sleep(GRACE_MS, undefined, { ref: false })])
        if (done || isComplete) finish(stream)
      },
      cancel: (reason) => source.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}
