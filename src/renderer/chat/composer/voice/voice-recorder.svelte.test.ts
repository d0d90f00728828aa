/*
 * Runs the recorder in a real browser with its microphone and audio graph, while the desktop side
 * answers with a prepared transcript. `start` builds the recorder and the spies for each test and
 * cancels the recorder when the test ends. The small size limit lets a recording end without a
 * call to `stop`, which several tests rely on to reach transcription.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { accountProfile } from "../../../state/account-profile.svelte.ts"
import { answered, shownToasts } from "../../../testing/app.ts"
import { createDesktop } from "../../../testing/desktop.ts"
import { profile } from "../../../testing/window.ts"
import { VoiceRecorder } from "./voice-recorder.svelte.ts"

/** Half a second, after which the recorder stops by itself. */
const MAX_BYTES = 16_044

beforeEach(async () => {
  // The toast list is shared between tests, and some of them compare it as a whole.
  for (const { id } of toasts.items) toasts.dismiss(id)
  // Sound starts only after a gesture.
  await userEvent.keyboard("a")
})
afterEach(() => vi.restoreAllMocks())

function start(transcript: string) {
  const desktop = createDesktop({}, { transcribeSpeech: () => transcript })
  const microphone = vi.spyOn(navigator.mediaDevices, "getUserMedia")
  const onTranscript = vi.fn()
  const recorder = new VoiceRecorder({ onTranscript, maxBytes: MAX_BYTES })
  onTestFinished(recorder.cancel)
  // Waits for the stream that the first `getUserMedia` call gave; `active` turns false once all
  // its tracks have ended.
  const isListening = async () => ((await microphone.mock.results[0]!.value) as MediaStream).active
  return { desktop, microphone, onTranscript, recorder, isListening }
}

test("at the size limit the recording stops by itself and is transcribed", async () => {
  const { desktop, onTranscript, recorder, isListening } = start("сказано")
  await recorder.start("набрано")
  await expect.poll(() => onTranscript.mock.calls).toEqual([["набрано", "сказано"]])
  const { byteLength } = desktop.calls("transcribeSpeech")[0]![0]
  // Blocks are kept whole, so the file can end well below the limit. At 48 kHz half a second is
  // 24000 samples, room for 5 blocks of 4096; resampled to 16 kHz they make 6827 samples, or 13698
  // bytes with the header.
  expect(byteLength).toBeGreaterThan(MAX_BYTES / 2)
  expect(byteLength).toBeLessThanOrEqual(MAX_BYTES)
  expect([recorder.state, await isListening(), shownToasts()]).toEqual(["idle", false, []])
})

test("a stop before the microphone is open does nothing, and a cancel then releases it", async () => {
  const { recorder, isListening } = start("")
  const starting = recorder.start("")
  // `starting` is not awaited yet, so there is no capture to stop and the state stays "recording".
  await recorder.stop()
  expect(recorder.state).toBe("recording")
  recorder.cancel()
  // The stream may arrive after the cancel, and `start` stops its tracks before it settles.
  // Checking earlier could miss that.
  await starting
  expect([recorder.state, await isListening()]).toEqual(["idle", false])
})

test("a server without a speech model is told of before anything is said", async () => {
  const { microphone, recorder } = start("")
  accountProfile.current = { ...profile, dictation: false }
  onTestFinished(() => {
    // The profile is shared state and would otherwise switch dictation off for the tests that
    // follow.
    accountProfile.current = undefined
  })
  await recorder.start("")
  expect([recorder.state, microphone.mock.calls]).toEqual(["idle", []])
  expect(shownToasts()).toEqual([expect.stringContaining("распознавания речи не указана")])
})

test("a recording without sound is dropped quietly", async () => {
  const { desktop, recorder } = start("")
  await recorder.start("")
  // Coming right after the start, this leaves too little sound to pass the recorder's minimum, so
  // the host is not asked.
  await recorder.stop()
  expect([recorder.state, desktop.calls("transcribeSpeech"), shownToasts()]).toEqual(["idle", [], []])
})

test("an answer that comes after a cancel is dropped", async () => {
  const { desktop, onTranscript, recorder } = start("поздно")
  const release = desktop.hold("transcribeSpeech")
  await recorder.start("")
  // The recording must reach its limit and the request must be under way before the cancel, or
  // there would be no late answer to drop.
  await expect.poll(() => desktop.calls("transcribeSpeech")).toHaveLength(1)
  recorder.cancel()
  release()
  await answered()
  expect(onTranscript).not.toHaveBeenCalled()
})

test("a refused microphone and an empty answer are told", async () => {
  const { microphone, recorder } = start("")
  // Refuses the first call alone. The second `start` opens the microphone, runs to the size limit
  // and gets the empty transcript, which causes the second message.
  microphone.mockRejectedValueOnce(new DOMException("Permission denied", "NotAllowedError"))
  await recorder.start("")
  await recorder.start("")
  await expect
    .poll(shownToasts)
    .toEqual([
      "Разрешите доступ к микрофону в настройках приложения",
      "Не удалось распознать речь. Попробуйте сказать фразу ещё раз.",
    ])
  expect(recorder.state).toBe("idle")
})
