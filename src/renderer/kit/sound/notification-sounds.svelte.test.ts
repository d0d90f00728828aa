/*
 * Replaces the media element's `play` with a spy that refuses. Its recorded contexts are the
 * `this` of each call, that is, the audio elements with their volume and source.
 */
import { afterEach, expect, test, vi } from "vitest"
import { configureNotificationSounds, playCelebrationSound, playNotificationSound } from "./notification-sounds.ts"

afterEach(() => vi.restoreAllMocks())

function playBoth(enabled: boolean, volume: number) {
  // An uncaught rejection would fail the run, so this also covers the catch in `play`.
  const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockRejectedValue(new Error("refused"))
  configureNotificationSounds({ enabled, volume })
  playNotificationSound()
  playCelebrationSound()
  return play.mock.contexts as HTMLAudioElement[]
}

// Above 1 is clamped, NaN counts as full, and -0.2 becomes 0, which starts no sound.
test.each([
  [true, 0.3, [0.3, 0.3]],
  [true, 1.7, [1, 1]],
  [true, Number.NaN, [1, 1]],
  [true, -0.2, []],
  [false, 1, []],
])("enabled %s at volume %s plays at %j", (enabled, volume, volumes) => {
  expect(playBoth(enabled, volume).map((audio) => audio.volume)).toEqual(volumes)
})

test("both files are served, and the browser can read them", async () => {
  const sounds = playBoth(true, 1)
  await expect.poll(() => sounds.map((audio) => audio.duration > 0.5)).toEqual([true, true])
})
