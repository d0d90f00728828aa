// Reading and answering requests of the personal service.
import type { ServerResponse } from "node:http"
import type { HttpError } from "../util/http-error.ts"

/** Enough for a form. */
export const SMALL_BODY_BYTES = 64 * 1024

export const sendJson = (response: ServerResponse, body: unknown, status = 200) => {
  response.writeHead(status, { "Content-Type": "application/json", "Cache-Control": "no-store" })
  response.end(JSON.stringify(body))
}

/** In the form in which model servers tell their errors. */
export const sendError = (response: ServerResponse, { status, message, retryAfter }: HttpError) => {
  if (retryAfter !== undefined) response.setHeader("Retry-After", retryAfter)
  sendJson(response, { error: { message } }, status)
}

/** Aborted when the client has gone. */
export const whileConnected = (response: ServerResponse) => {
  const controller = new AbortController()
  if (response.closed) controller.abort()
  else response.once("close", () => controller.abort())
  return controller.signal
}
