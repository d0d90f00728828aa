// Reads the answer of a site or service that may send without end.
import { Effect, Stream } from "effect"
import type { HttpClientResponse } from "effect/http"

/** The body, of which no more is read than may be kept. A declared length can refuse it early, but never admit it. */
export const collectBoundedResponseBody = Effect.fnUntraced(function* <E>(
  { headers, stream }: HttpClientResponse.HttpClientResponse,
  maximumBytes: number,
  tooLarge: () => E,
) {
  if (Number.parseInt(headers["content-length"] ?? "", 10) > maximumBytes) return yield* Effect.fail(tooLarge())
  const chunks: Array<Uint8Array> = []
  let size = 0
  yield* Stream.runForEach(stream, (chunk) => {
    size += chunk.length
    chunks.push(chunk)
    return size > maximumBytes ? Effect.fail(tooLarge()) : Effect.void
  })
  return Buffer.concat(chunks)
})
