// Reading and answering requests of the personal service.
import type { ServerResponse } from "node:http"
import { HttpError } from "../util/http-error.ts"

/** Enough for a form. */
export const SMALL_BODY_BYTES = 64 * 1024

export const readBody = async (body: AsyncIterable<Uint8Array> | null, limit: number) => {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.byteLength
    if (size > limit) throw new HttpError("Слишком большой объём данных.", 413)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}

export const sendJson = (response: ServerResponse, body: unknown, status = 200) => {
  response.writeHead(status, { "Content-Type": "application/json", "Cache-Control": "no-store" })
  response.end(JSON.stringify(body))
}

/** In the form in which model servers tell their errors. */
export const sendError = (response: ServerResponse, { status, message }: HttpError) =>
  sendJson(response, { error: { message } }, status)

/** Aborted when the client has gone. */
export const whileConnected = (response: ServerResponse) => {
  const controller = new AbortController()
  if (response.closed) controller.abort()
  else response.once("close", () => controller.abort())
  return controller.signal
}
