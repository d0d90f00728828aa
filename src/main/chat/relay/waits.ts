// The relay's waits, which end early when their subscription does.

const EVENT_STREAM_RECONNECT_DELAY_MS = 500
const EVENT_STREAM_MAX_RECONNECT_DELAY_MS = 10_000

/**
 * Doubles from 500 ms: failure 2 waits 1000, failure 5 waits 8000, and failure 6 is capped at
 * 10,000 instead of 16,000.
 */
export const reconnectDelay = (failures: number) =>
  Math.min(EVENT_STREAM_RECONNECT_DELAY_MS * 2 ** Math.max(0, failures - 1), EVENT_STREAM_MAX_RECONNECT_DELAY_MS)

/** Never fails. */
export function waitForAbortableDelay(delay: number, signal: AbortSignal): Promise<void> {
  // An aborted signal fires no further event, so the full delay would pass.
  if (signal.aborted) return Promise.resolve()
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener("abort", end)
      resolve()
    }
    const timer = setTimeout(end, delay)
    signal.addEventListener("abort", end)
  })
}
