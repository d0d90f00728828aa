// Runs one request on an open socket and turns its frames into the stream of events that HTTP would have brought, so
// that the SDK reads both alike. A request ends once: completed, invalid, aborted or cancelled.
import { APICallError } from "@ai-sdk/provider"
import { ResponseStreamError } from "@zodezidez/core/provider/response-stream-error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { RawData, WebSocket } from "ws"
import { abortError, closeMessage } from "./ws.ts"

export type Frame = Readonly<Record<string, unknown>>

/** What would have been an HTTP error answer. */
export interface WrappedError {
  readonly status: number
  readonly headers?: Record<string, string>
  readonly body: string
  readonly message: string
}

export interface Options {
  readonly socket: WebSocket
  readonly body: Frame
  readonly idleTimeout?: number | undefined
  readonly signal?: AbortSignal | null | undefined
  readonly onFirstEvent?: (error: WrappedError | undefined) => void
  readonly onTerminal?: (event: Frame) => void
  readonly onComplete?: (event: Frame) => void
  readonly onConnectionInvalid?: (error: ResponseStreamError) => void
  readonly onAbort?: (error: Error) => void
  /** Sees an error event first. It may fail the request, or give another socket on which to send it again. */
  readonly onRetryableTerminal?: (event: Frame) => Promise<WebSocket | undefined>
}

/**
 * Gives a result only for an error event whose numeric status lies outside 200 to 299; forward
 * passes the others on as ordinary events. A status of 429 with error.message "slow down" gives
 * that message, and without a message the text "429".
 */
export const parseWrappedError = (event: Frame | undefined, body: string): WrappedError | undefined => {
  if (event?.type !== "error") return undefined
  // The second name counts only when status is null or missing. A status given as text isn't
  // replaced by it and yields undefined.
  const status = event.status ?? event.status_code
  if (typeof status !== "number" || (status >= 200 && status < 300)) return undefined
  const { error, headers } = event
  const message = isRecord(error) && typeof error.message === "string" ? error.message : String(status)
  if (!isRecord(headers)) return { status, body, message }
  // Nested objects and nulls are dropped and the rest become strings, so { "retry-after": 5,
  // extra: null } leaves { "retry-after": "5" }.
  const plain = Object.entries(headers).filter(([, value]) => ["string", "number", "boolean"].includes(typeof value))
  return { status, body, message, headers: Object.fromEntries(plain.map(([name, value]) => [name, String(value)])) }
}

export const isCompletion = ({ type }: Frame) => type === "response.completed" || type === "response.done"
const isFailure = ({ type }: Frame) => type === "response.failed" || type === "response.incomplete" || type === "error"

export const eventStream = (body: ReadableStream<Uint8Array>) =>
  new Response(body, { headers: { "content-type": "text/event-stream" } })

/**
 * A blank line ends an event, so a line break inside the text must not stand bare. "a\nb" becomes
 * "data: a\ndata: b" and a blank line, which the reader joins again.
 */
const record = (text: string) => Buffer.from(`data: ${text.replace(/\r?\n/g, "\ndata: ")}\n\n`)

const WAITING = "idle timeout waiting for websocket"

export const streamResponsesWebSocket = (options: Options): Response => {
  const { body, idleTimeout, signal } = options
  // Rebound by attach when a retry brings another socket, so detach, abandon and refuse act on the
  // current one.
  let { socket } = options
  let output: ReadableStreamDefaultController<Uint8Array>
  let completed = false
  let emitted = false
  let idle: NodeJS.Timeout | undefined

  const detach = () => {
    clearTimeout(idle)
    socket.off("message", onMessage).off("error", onError).off("close", onClose)
  }

  /** Tells whether this call is the one that ends the request. */
  const complete = () => {
    // The flag goes up before any callback runs, so whatever else tries to end the request later
    // returns at once.
    if (completed) return false
    completed = true
    detach()
    signal?.removeEventListener("abort", onAbort)
    return true
  }

  const invalidate = (message: string, cause?: unknown) => {
    if (!complete()) return
    const error = new ResponseStreamError(message, { cause })
    options.onConnectionInvalid?.(error)
    output.error(error)
  }

  const abandon = (error: Error) => {
    if (!complete()) return
    // The listeners are off by now, so the close that this causes doesn't come back through
    // onClose.
    socket.terminate()
    options.onAbort?.(error)
    output.error(error)
  }

  const armIdleTimer = (message: string) => {
    clearTimeout(idle)
    // A timeout of 0 or none sets no timer. The send callback can arrive after the request has
    // ended, and must not leave a timer running then.
    if (!completed && idleTimeout) idle = setTimeout(() => invalidate(message), idleTimeout)
  }

  const attach = (next: WebSocket) => {
    socket = next.on("message", onMessage).on("error", onError).on("close", onClose)
    // The members lie beside type, not under a key of their own: { model: "m", stream: true } is
    // sent as { type: "response.create", model: "m" }.
    const { stream: _, background: __, ...members } = body
    armIdleTimer("idle timeout sending websocket request")
    // The timer first covers the sending. Once the frame is out it starts afresh for the wait, and
    // a failed send ends the request.
    socket.send(JSON.stringify({ type: "response.create", ...members }), (error) =>
      error ? invalidate(error.message, error) : armIdleTimer(WAITING),
    )
  }

  // The event itself isn't enqueued. The reader gets an exception with status, headers and body,
  // as from a failed HTTP call.
  const refuse = (event: Frame, wrapped: WrappedError) => {
    complete()
    options.onTerminal?.(event)
    const { message, status: statusCode, headers: responseHeaders = {}, body: responseBody } = wrapped
    output.error(
      new APICallError({
        message,
        url: socket.url,
        requestBodyValues: body,
        statusCode,
        responseHeaders,
        responseBody,
      }),
    )
  }

  const forward = (event: Frame | undefined, text: string) => {
    const wrapped = parseWrappedError(event, text)
    // Runs before the first event is passed on, with undefined unless that event is an HTTP-like
    // error. Text that yields no event counts as well.
    if (!emitted) options.onFirstEvent?.(wrapped)
    if (event && wrapped) return refuse(event, wrapped)
    output.enqueue(record(text))
    emitted = true
    // Each event that doesn't end the response restarts the timer, so idleTimeout limits the gap
    // between events and not the whole response.
    if (!event || !(isCompletion(event) || isFailure(event))) return armIdleTimer(WAITING)
    // Listeners come off before the callbacks, so a callback may give the socket to another
    // request. An error event without a usable status also ends here, with a normal close of the
    // stream.
    complete()
    if (isCompletion(event)) options.onComplete?.(event)
    options.onTerminal?.(event)
    output.enqueue(record("[DONE]"))
    output.close()
  }

  const offerRetry = async (event: Frame, text: string) => {
    // While the callback decides, neither the timer nor the old socket can end the request; an
    // abort or a cancel still can.
    detach()
    const replacement = await options.onRetryableTerminal?.(event)
    // The request ended during the wait, so nobody else would close the new socket.
    if (completed) replacement?.terminate()
    else if (replacement) attach(replacement)
    else forward(event, text)
  }

  const onMessage = (data: RawData, isBinary: boolean) => {
    if (isBinary) return invalidate("Unexpected binary WebSocket frame")
    const text = data.toString()
    const event = parseRecord(text)
    if (event?.type !== "error" || !options.onRetryableTerminal) return forward(event, text)
    offerRetry(event, text).catch((error) => invalidate(errorMessage(error), error))
  }
  const onError = (error: Error) => invalidate(error.message, error)
  // A finished request has detached already, so a close that arrives here came too early.
  const onClose = (code: number, reason: Buffer) =>
    invalidate(closeMessage("WebSocket closed before response.completed", code, reason))
  const onAbort = () => abandon(abortError(signal?.reason))

  return eventStream(
    new ReadableStream({
      start: (controller) => {
        output = controller
        signal?.addEventListener("abort", onAbort)
        // A signal that was aborted earlier fires no event, so it is checked by hand, and nothing
        // is sent.
        if (signal?.aborted) onAbort()
        else attach(socket)
      },
      // A cancelled stream is closed already and takes no error any more.
      cancel: (reason) =>
        abandon(
          reason instanceof Error
            ? reason
            : new DOMException(typeof reason === "string" ? reason : "Aborted", "AbortError"),
        ),
    }),
  )
}
