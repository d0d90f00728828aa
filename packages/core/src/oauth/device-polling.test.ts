/*
 * Checks the three ways in which `poll` gives up, on a fake clock that starts at 0. Each question
 * notes its time and asks for a pause of six minutes, so the noted times show when the wait was
 * cut short.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { type Options, poll } from "./device-polling.ts"

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

const minutes = (count: number) => count * 60_000

// In the second row questions go out at minutes 1 and 7; the next would be due at 13, but the
// deadline at 8 ends the pause.
it.each<[string, () => Options, ReadonlyArray<number>, string]>([
  ["after 15 minutes", () => ({}), [0, 6, 12], "Device authorization timed out"],
  [
    "when the code expires",
    () => ({ lifetimeMs: minutes(8), firstPauseMs: minutes(1), timeoutText: "Late" }),
    [1, 7],
    "Late",
  ],
  [
    "when it is told to",
    () => {
      const abort = new AbortController()
      // Created inside the test, so this timer runs on the fake clock.
      setTimeout(() => abort.abort(new Error("Cancelled")), minutes(1))
      return { signal: abort.signal }
    },
    [0],
    "Cancelled",
  ],
])("gives up %s", async (_, options, times, message) => {
  const asked: Array<number> = []
  const outcome = poll(options(), async () => {
    asked.push(Date.now())
    return { pauseMs: minutes(6) }
  }).catch((error) => error.message)
  await vi.runAllTimersAsync()
  expect([asked, await outcome]).toEqual([times.map(minutes), message])
})
