/** Dictation: holds the microphone while the user speaks, then has the host turn the recording into text. */
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { accountProfile } from "../../../state/account-profile.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { type IsCurrent, Latest } from "../../../state/latest.ts"
import { type AudioCapture, captureAudio } from "./capture-audio.ts"
import { pushLevel, QUIET_LEVELS } from "./level-meter.ts"
import { MAX_WAV_BYTES, WAV_HEADER_BYTES } from "./wav.ts"

export type VoiceState = "idle" | "recording" | "transcribing"

interface VoiceRecorderOptions {
  onTranscript(prefix: string, text: string): void
  /** At this size the recording stops by itself and is transcribed. */
  maxBytes?: number
}

const NO_SPEECH_MODEL = "Модель распознавания речи не указана. Выйдите и укажите её при входе."
const METER_INTERVAL_MS = 80
/**
 * Sound data without the header: 320 bytes are 160 samples of 16 bits, or 10 ms at 16 kHz.
 */
const MIN_AUDIO_BYTES = 320

/**
 * "Hi " and "there" give "Hi there"; a prefix of nothing but spaces is dropped.
 */
export const joinTranscript = (prefix: string, text: string) => (prefix.trim() ? `${prefix.trimEnd()} ${text}` : text)

export class VoiceRecorder {
  state = $state<VoiceState>("idle")
  /** Whole seconds since the microphone became ready. */
  duration = $state(0)
  levels = $state.raw(QUIET_LEVELS)
  /** The owner's text when the recording began. */
  promptPrefix = $state("")
  readonly #options: VoiceRecorderOptions
  readonly #latest = new Latest()
  /**
   * Kept apart from the capture because the stream exists first, and must be released even if the
   * capture never comes about.
   */
  #stream: MediaStream | undefined
  #capture: AudioCapture | undefined
  #clock: ReturnType<typeof setInterval> | undefined

  constructor(options: VoiceRecorderOptions) {
    this.#options = options
  }

  get active() {
    return this.state !== "idle"
  }

  start = async (prefix: string, disabled = false) => {
    if (disabled || this.active) return
    // Just an explicit `false` blocks dictation; while the profile is not loaded, recording may
    // start.
    if (accountProfile.current?.dictation === false) return void toasts.error(NO_SPEECH_MODEL)
    const isCurrent = this.#latest.begin()
    this.promptPrefix = prefix
    this.state = "recording"
    try {
      await this.#record(isCurrent)
    } catch (error) {
      if (isCurrent()) this.#fail(error)
    }
  }

  /** Ignored while the microphone is still being opened. */
  stop = async () => {
    const capture = this.#capture
    if (!capture) return
    const isCurrent = this.#latest.watch()
    // Closes the audio graph at once and encodes afterwards, so the microphone can be released
    // below while the file is still being made. Releasing also clears `#capture`, which makes a
    // second `stop` return early.
    const recording = capture.stop()
    this.#releaseMicrophone()
    this.state = "transcribing"
    try {
      const wav = await recording
      // A recording that is too short skips transcription and ends in the `cancel` below, without
      // a message.
      if (isCurrent() && wav.byteLength - WAV_HEADER_BYTES >= MIN_AUDIO_BYTES) await this.#transcribe(wav, isCurrent)
      // Must follow the transcription, which still needs the `promptPrefix` that `cancel` clears.
      if (isCurrent()) this.cancel()
    } catch (error) {
      if (isCurrent()) this.#fail(error)
    }
  }

  /** Returns to idle at once; whatever is still under way is dropped when it ends. */
  cancel = () => {
    // Makes the `isCurrent` checks of pending work fail, so that nothing finishing later touches
    // the state reset here.
    this.#latest.invalidate()
    this.#releaseMicrophone()
    this.state = "idle"
    this.duration = 0
    this.levels = QUIET_LEVELS
    this.promptPrefix = ""
  }

  async #record(isCurrent: IsCurrent) {
    const stream = await openMicrophone()
    // A cancel while the microphone was opening could not reach this stream, as it was not stored
    // yet. It has to be stopped here or the microphone would stay on.
    if (!isCurrent()) return stopTracks(stream)
    this.#stream = stream
    const maxBytes = this.#options.maxBytes ?? MAX_WAV_BYTES
    // `stop` does nothing until `#capture` is set below, but `onFull` comes again with each
    // further block, so a limit reached early still ends the recording.
    const capture = await captureAudio(stream, { maxBytes, onLevel: this.#meter(isCurrent), onFull: this.stop })
    // A cancel during the wait has already stopped the tracks through `#stream`; the capture
    // itself is known just here and must be closed too.
    if (!isCurrent()) return capture.cancel()
    this.#capture = capture
    this.#clock = setInterval(() => this.duration++, 1000)
  }

  #meter(isCurrent: IsCurrent) {
    let peak = 0
    let pushedAt = 0
    return (level: number) => {
      // Taken before the time check, so that a loud frame between two bars is not lost: levels of
      // 0.2, 0.6 and 0.1 within one interval give a bar for 0.6.
      peak = Math.max(peak, level)
      if (!isCurrent() || performance.now() - pushedAt < METER_INTERVAL_MS) return
      this.levels = pushLevel(this.levels, peak)
      pushedAt = performance.now()
      peak = 0
    }
  }

  async #transcribe(wav: ArrayBuffer, isCurrent: IsCurrent) {
    const text = await desktopApi.transcribeSpeech(wav)
    // Thrown rather than returned so that `stop` reports it like any other failure, and drops it
    // if the recording was cancelled meanwhile.
    if (!text) throw new Error("Не удалось распознать речь. Попробуйте сказать фразу ещё раз.")
    if (isCurrent()) this.#options.onTranscript(this.promptPrefix, text)
  }

  #releaseMicrophone() {
    // Works from any state, since each part may be absent. After `stop` the capture is already
    // closed, and cancelling it again has no effect.
    clearInterval(this.#clock)
    this.#capture?.cancel()
    if (this.#stream) stopTracks(this.#stream)
    this.#capture = undefined
    this.#stream = undefined
  }

  #fail(error: unknown) {
    // Brings the recorder back to idle and frees the microphone, so the user can start again after
    // the message.
    this.cancel()
    toasts.error(failureText(error))
  }
}

function openMicrophone() {
  // Thrown directly, but inside the async `#record`, so `start` catches it like a refused
  // permission.
  if (!navigator.mediaDevices?.getUserMedia) throw new Error("Микрофон не поддерживается в этой версии приложения")
  // Plain values are wishes, not conditions: a device that cannot meet them still opens.
  const audio = { channelCount: 1, echoCancellation: true, noiseSuppression: true }
  return navigator.mediaDevices.getUserMedia({ audio })
}

function stopTracks(stream: MediaStream) {
  for (const track of stream.getTracks()) track.stop()
}

function failureText(error: unknown) {
  const name = error instanceof Error ? error.name : ""
  if (name === "NotAllowedError") return "Разрешите доступ к микрофону в настройках приложения"
  if (name === "NotFoundError") return "Микрофон не найден"
  return errorMessage(error, "Не удалось включить голосовой ввод")
}
