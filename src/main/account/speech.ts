// Turns a voice recording into text through the account service, one recording at a time.
import * as z from "zod"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { type AccountService, bearer, reasonGiven, requestAuthentication } from "./request.ts"

/**
 * 20,971,520 bytes. A recording of exactly this size is still accepted.
 */
export const MAX_AUDIO_BYTES = 20 * 1024 * 1024
const TRANSCRIPTION_TIMEOUT_MS = 90_000
const FAILURE = "Не удалось распознать голос"

const Transcript = z.object({ text: z.string().trim().min(1) })

const requestTranscription = async ({ api }: AccountService, token: string, audio: Uint8Array) => {
  if (!token) throw new Error("Необходимо войти в Velto для голосового ввода")
  const form = new FormData()
  form.set("file", new File([new Uint8Array(audio)], "speech.wav", { type: "audio/wav" }))
  // There is no Content-Type among the headers: `fetch` writes it itself with the multipart
  // boundary, and a fixed one would leave the form unreadable. Without `retry`, the recording is
  // uploaded once.
  const answer = await requestAuthentication(
    `${api}/transcribe`,
    { method: "POST", headers: bearer(token), body: form },
    { timeoutMs: TRANSCRIPTION_TIMEOUT_MS },
  )
  if (!answer.ok) {
    const reason = reasonGiven(answer)
    // The service's reason is shown for any failed status, whereas `successBody` does so only for
    // 424.
    throw new HttpError(reason ? `${FAILURE}: ${reason}` : FAILURE, answer.status)
  }
  const { data } = Transcript.safeParse(jsonOrNothing(answer.body))
  // A successful answer without usable text, such as one of blanks only, is reported as a 503.
  if (!data) throw new HttpError(FAILURE, 503)
  return data.text
}

export const createTranscriber = (service: AccountService) => {
  let isTranscribing = false
  return async (token: string, audio: Uint8Array) => {
    if (audio.byteLength === 0) throw new Error("Голосовая запись пуста")
    if (audio.byteLength > MAX_AUDIO_BYTES) throw new Error("Голосовая запись слишком длинная")
    if (isTranscribing) throw new Error("Распознавание уже выполняется")
    // Nothing is awaited between the check and this line, so two calls can't both pass. The
    // `finally` frees the turn after a failure too. The flag belongs to one transcriber.
    isTranscribing = true
    try {
      return await requestTranscription(service, token, audio)
    } finally {
      isTranscribing = false
    }
  }
}
