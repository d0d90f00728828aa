// Opens a WebSocket to the Responses API.
import { toError } from "@zodezidez/core/util/error-format"
import type { WebSocket } from "ws"

export const PROTOCOL_HEADER = "responses_websockets=2026-02-06"

export const toWebSocketUrl = (url: string) => url.replace(/^http/, "ws")

export const isAbortError = (error: unknown): error is Error => error instanceof Error && error.name === "AbortError"

/**
 * An error of another name, such as a timeout, keeps its message but becomes an AbortError, so
 * isAbortError recognises whatever this returns.
 */
export const abortError = (reason: unknown) =>
  isAbortError(reason) ? reason : new DOMException(reason instanceof Error ? reason.message : "Aborted", "AbortError")

/**
 * Empty parts fall out: code 1009 without a reason ends in "(code 1009: message too big)".
 */
export const closeMessage = (text: string, code: number, reason: Buffer) =>
  `${text} (${[`code ${code}`, code === 1009 && "message too big", reason.toString()].filter(Boolean).join(": ")})`

export interface Connection {
  readonly url: string
  /** With names in lower case. */
  readonly headers: Readonly<Record<string, string>>
  readonly timeout?: number | undefined
  readonly signal?: AbortSignal | null | undefined
}

export const connectResponsesWebSocket = async ({ url, headers, timeout, signal }: Connection) => {
  const { WebSocket } = await import("ws")
  if (signal?.aborted) throw abortError(signal.reason)
  // The length describes an HTTP body, which the handshake doesn't have. The caller's headers are
  // spread last, so its own "openai-beta" wins.
  const { "content-length": _, ...others } = headers
  const socket = new WebSocket(url, { headers: { "openai-beta": PROTOCOL_HEADER, ...others } })
  // Between requests and after its end nobody listens to a socket, and an unheard error would end the process.
  socket.on("error", () => {})

  return new Promise<WebSocket>((resolve, reject) => {
    const end = (error?: Error) => {
      clearTimeout(timer)
      signal?.removeEventListener("abort", onAbort)
      // This precedes terminate, which on a socket still connecting emits an error and a close.
      // The empty listener above stays on and takes that error.
      socket.off("open", onOpen).off("error", onError).off("close", onClose)
      if (!error) return resolve(socket)
      socket.terminate()
      reject(error)
    }
    const onOpen = () => end()
    const onError = (error: unknown) => end(toError(error))
    const onClose = (code: number, reason: Buffer) =>
      end(new Error(closeMessage("WebSocket closed before open", code, reason)))
    const onAbort = () => end(abortError(signal?.reason))
    const timer = timeout ? setTimeout(() => end(new Error("WebSocket connect timed out")), timeout) : undefined
    // Nothing is awaited between the check of signal.aborted and this line, so no abort slips
    // through between them.
    signal?.addEventListener("abort", onAbort)
    socket.on("open", onOpen).on("error", onError).on("close", onClose)
  })
}
