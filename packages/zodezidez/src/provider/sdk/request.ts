// The request function that every SDK object sends through: it tells who is asking and keeps the time limits that the
// provider's options set. Without such an option there is no limit, as models may think for long.
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import { applyVeltoClientHeaders } from "./client-identity.ts"

type Fetch = typeof globalThis.fetch

export class HeaderTimeoutError extends Error {
  override readonly name = "ProviderHeaderTimeoutError"
  readonly ms: number

  constructor(ms: number) {
    super(`Provider response headers timed out after ${ms}ms`)
    this.ms = ms
  }
}

/** The SDK packages put an error of their own around it, so look for it in the `cause`. */
export class ResponseStreamError extends Error {
  override readonly name = "ProviderResponseStreamError"
}

/** In milliseconds; false, like nothing, stands for no limit. */
export interface Limits {
  /** For the whole request. */
  readonly timeout?: number | false | undefined
  /** Until the headers of the answer are there. */
  readonly headerTimeout?: number | false | undefined
  /** For each piece of a stream of events. */
  readonly chunkTimeout?: number | false | undefined
}

export const timeoutController = (ms: number) => {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new HeaderTimeoutError(ms)), ms)
  return { signal: controller.signal, clear: () => clearTimeout(timer) }
}

export const makeRequest = (limits: Limits, send: Fetch = platformFetch): Fetch => {
  const { timeout, headerTimeout, chunkTimeout } = limits
  return async (target, init) => {
    const headers = new Headers(init?.headers ?? (target instanceof Request ? target.headers : undefined))
    applyVeltoClientHeaders(headers)
    const chunks = isLimit(chunkTimeout) ? new AbortController() : undefined
    const header = isLimit(headerTimeout) ? timeoutController(headerTimeout) : undefined
    const signals = [
      init?.signal ?? undefined,
      chunks?.signal,
      header?.signal,
      isLimit(timeout) ? AbortSignal.timeout(timeout) : undefined,
    ].filter((signal) => signal !== undefined)
    try {
      const signal = signals.length > 1 ? AbortSignal.any(signals) : signals[0]
      const response = await send(target, { ...init, headers, ...(signal && { signal }) })
      return chunks ? wrapSSE(response, chunkTimeout as number, chunks) : response
    } finally {
      header?.clear()
    }
  }
}

const isLimit = (ms: unknown): ms is number => typeof ms === "number" && ms > 0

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
