// The time limits that a provider's options set for each request. Without such an option there is none, as models may
// think for long.
import { fetch as platformFetch } from "../../util/fetch.ts"
import { isLimit, wrapSSE } from "./wrap-sse.ts"

type Fetch = typeof globalThis.fetch

export class HeaderTimeoutError extends Error {
  override readonly name = "ProviderHeaderTimeoutError"
  readonly ms: number

  constructor(ms: number) {
    super(`Provider response headers timed out after ${ms}ms`)
    this.ms = ms
  }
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

export const withLimits = (limits: Limits, send: Fetch = platformFetch): Fetch => {
  const { timeout, headerTimeout, chunkTimeout } = limits
  return async (target, init) => {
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
      const response = await send(target, { ...init, ...(signal && { signal }) })
      return chunks ? wrapSSE(response, chunkTimeout as number, chunks) : response
    } finally {
      header?.clear()
    }
  }
}
