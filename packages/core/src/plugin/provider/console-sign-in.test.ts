/*
 * Runs a device sign-in against a faked clock and a stubbed `fetch`, and records the time of each
 * question for the token.
 */
import { Effect } from "effect"
import { expect, it, onTestFinished, vi } from "vitest"
import { device } from "./console-sign-in.ts"

it("pauses before each question, for longer once the console has asked for it, and stops with its attempt", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], now: 0 })
  vi.stubEnv("ZODEZIDEZ_CONSOLE_URL", "http://console")
  onTestFinished(() => void vi.useRealTimers().unstubAllEnvs().restoreAllMocks())
  const asked: Array<number> = []
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url) => {
    if (url === "http://console/auth/device/code") {
      return Response.json({ device_code: "d", user_code: "u", verification_uri_complete: "/", interval: 2 })
    }
    // `push` returns the new length, so just the second question is answered with "slow_down".
    return Response.json({ error: asked.push(Date.now()) === 2 ? "slow_down" : "authorization_pending" })
  })

  const { callback } = await Effect.runPromise(Effect.scoped(device.authorize({})))
  const attempt = new AbortController()
  const ended = Effect.runPromiseExit(callback as Effect.Effect<unknown>, { signal: attempt.signal })
  await vi.advanceTimersByTimeAsync(20_000)
  attempt.abort()
  await ended
  await vi.advanceTimersByTimeAsync(20_000)
  // An interval of 2 seconds gives 2000 and 4000. The pause then grows by 5000 to 7000, giving
  // 11,000 and 18,000. The next would fall at 25,000, after the abort at 20,000, and the second
  // advance shows that it never comes.
  expect(asked).toEqual([2000, 4000, 11_000, 18_000])
})
