/*
 * Checks how often a picture is fetched and when it is tried again, with a stubbed shell and fake
 * timers in place of the network and the clock.
 */
import { flushSync } from "svelte"
import { expect, it, onTestFinished, vi } from "vitest"
import { OutsidePicture } from "./outside-picture.svelte.ts"

it("tries a picture twice, and starts afresh for another address", async () => {
  const fetchPicture = vi.fn(async (url: string) => (url === "good" ? "data:good" : undefined))
  vi.stubGlobal("veltoShell", { fetchPicture })
  vi.useFakeTimers()
  let url = $state("bad")
  let picture!: OutsidePicture
  const stop = $effect.root(() => {
    picture = new OutsidePicture(() => url)
  })
  onTestFinished(() => {
    stop()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  flushSync()
  // A full minute passes without a third try.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([picture.source, fetchPicture.mock.calls.length]).toEqual([undefined, 2])
  url = "good"
  flushSync()
  await vi.advanceTimersByTimeAsync(0)
  expect(picture.source).toBe("data:good")
  // Reports a failure although the fetch went well: the source goes away and is back within five
  // seconds.
  picture.failed()
  expect(picture.source).toBeUndefined()
  await vi.advanceTimersByTimeAsync(5000)
  expect(picture.source).toBe("data:good")
})
