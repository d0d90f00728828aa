// Passes a voice recording on to the endpoint's transcription model.
import type { IncomingMessage, ServerResponse } from "node:http"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { readBody } from "../util/read-body.ts"
import type { Connection } from "./account-store.ts"
import { callPatiently, readRefusal, refusalMessage, translateRefusal } from "./endpoint.ts"
import { sendJson, whileConnected } from "./http.ts"

const MAX_UPLOAD_BYTES = 21 * 1024 * 1024
const MAX_TRANSCRIPT_BYTES = 4 * 1024 * 1024

export const relayTranscription = async (
  { endpoint, speech }: Connection,
  request: IncomingMessage,
  response: ServerResponse,
) => {
  // Read first: a client that is still sending would miss the refusal.
  const upload = await readBody(request, MAX_UPLOAD_BYTES)
  if (!speech) {
    throw new HttpError("Модель распознавания речи не указана. Выйдите и укажите её при входе.", 422)
  }
  const headers = { "Content-Type": request.headers["content-type"] ?? "" }
  const body = await new Response(upload, { headers }).formData().catch(() => {
    throw new HttpError("Запрос не содержит записи.", 400)
  })
  body.set("model", speech)

  const answer = await callPatiently(endpoint, "/audio/transcriptions", { body, signal: whileConnected(response) })
  if (!answer.ok) {
    const { status } = answer
    const refusal = await readRefusal(endpoint, answer)
    throw translateRefusal(status, refusal) ?? new HttpError(refusalMessage(status, refusal), status)
  }
  sendJson(response, jsonOrNothing(String(await readBody(answer.body, MAX_TRANSCRIPT_BYTES))) ?? {})
}
