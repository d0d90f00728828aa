// Reads the answer of a site or service that may send without end.
import { Effect, Stream } from "effect"
import type { HttpClientResponse } from "effect/http"
import * as Tool from "../tool.ts"

export const MAX_RESPONSE_SIZE = 5 * 1024 * 1024

const tooLarge = Tool.fail("Response too large (exceeds 5MB limit)")

/** The body, of which no more is read than may be kept. */
export const readBody = Effect.fnUntraced(function* ({ headers, stream }: HttpClientResponse.HttpClientResponse) {
  if (Number.parseInt(headers["content-length"] ?? "", 10) > MAX_RESPONSE_SIZE) return yield* tooLarge
  const chunks: Array<Uint8Array> = []
  let size = 0
  yield* Stream.runForEach(stream, (chunk) => {
    size += chunk.length
    chunks.push(chunk)
    return size > MAX_RESPONSE_SIZE ? tooLarge : Effect.void
  })
  return Buffer.concat(chunks)
})
