// The wait of a sign-in by device code: the issuer is asked again and again until the user has answered on another
// device, or the code has expired.

/** What one question brought: the end of the wait, or how long to pause before the next. */
export type Answer<A> = { readonly value: A } | { readonly pauseMs: number }

export interface Options {
  readonly lifetimeMs?: number | undefined
  readonly timeoutText?: string | undefined
  /** Without it the first question goes out at once. */
  readonly firstPauseMs?: number | undefined
  readonly signal?: AbortSignal | undefined
}

export const GRANT_TYPE = "urn:ietf:params:oauth:grant-type:device_code"
export const DEFAULT_INTERVAL_MS = 5000
export const DEFAULT_LIFETIME_MS = 15 * 60_000
/** Added to a pause, so that no question comes too early by the issuer's clock. */
export const OAUTH_POLLING_SAFETY_MARGIN_MS = 3000

/** Timers that are set for longer fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Seconds as an issuer names them, in milliseconds; nothing unless they are a number above 0. */
export const milliseconds = (seconds: unknown) => {
  const ms = Number(seconds) * 1000
  return Number.isFinite(ms) && ms > 0 ? ms : undefined
}

const pause = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener("abort", end)
      resolve()
    }
    const timer = setTimeout(end, signal.aborted ? 0 : Math.min(ms, LONGEST_TIMER_MS))
    signal.addEventListener("abort", end)
  })

/** `ask` sends its request with the signal that it is given, which also fires at the deadline. */
export const poll = async <A>(options: Options, ask: (signal: AbortSignal) => Promise<Answer<A>>): Promise<A> => {
  const { lifetimeMs = DEFAULT_LIFETIME_MS, timeoutText = "Device authorization timed out", firstPauseMs } = options
  const deadline = new AbortController()
  const timer = setTimeout(() => deadline.abort(new Error(timeoutText)), Math.min(lifetimeMs, LONGEST_TIMER_MS))
  const signal = options.signal ? AbortSignal.any([options.signal, deadline.signal]) : deadline.signal
  try {
    if (firstPauseMs) await pause(firstPauseMs, signal)
    for (;;) {
      signal.throwIfAborted()
      const answer = await ask(signal)
      if ("value" in answer) return answer.value
      await pause(answer.pauseMs, signal)
    }
  } finally {
    clearTimeout(timer)
  }
}
