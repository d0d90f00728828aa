// The limit on the pause between two pieces of a model's streamed answer.
import { ResponseStreamError } from "../response-stream-error.ts"

export const isLimit = (ms: unknown): ms is number => typeof ms === "number" && ms > 0

/** Ends a stream of events that pauses for longer than the limit. */
export const wrapSSE = (response: Response, ms: number, controller: AbortController): Response => {
  const isStream = response.headers.get("content-type")?.includes("text/event-stream")
  if (!isLimit(ms) || !response.body || !isStream) return response
  const reader = response.body.getReader()

  const read = () =>
    new Promise<Awaited<ReturnType<typeof reader.read>>>((resolve, reject) => {
      const timer = setTimeout(() => {
        const error = new ResponseStreamError("SSE read timed out")
        reject(error)
        controller.abort(error)
        reader.cancel(error).catch(() => {})
      }, ms)
      reader
        .read()
        .then(resolve, reject)
        .finally(() => clearTimeout(timer))
    })

  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (stream) => {
        const { done, value } = await read()
        if (done) stream.close()
        else stream.enqueue(value)
      },
      cancel: async (reason) => {
        controller.abort(reason)
        // The aborted request has ended the body already.
        await reader.cancel(reason).catch(() => {})
      },
    },
    // Nothing is read ahead, so the limit never counts the time that the reader takes.
    { highWaterMark: 0 },
  )
  const { status, statusText, headers } = response
  return new Response(body, { status, statusText, headers: new Headers(headers) })
}
