// A replacement for `fetch` that carries the streaming Responses requests of each chat over one long-lived socket. All
// other requests go over HTTP, and so do those of a chat whose sockets keep failing.
import { parseJwtClaims } from "@zodezidez/core/oauth/tokens"
import { ResponseStreamError } from "@zodezidez/core/provider/response-stream-error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { WebSocket } from "ws"
import { type Fetch, normalizeHeaders, urlOf } from "../sign-in/request.ts"
import { connectResponsesWebSocket, isAbortError, toWebSocketUrl } from "./ws.ts"
import { eventStream, type Frame, isCompletion, streamResponsesWebSocket, type WrappedError } from "./ws-stream.ts"

/** Marks a request for a title, which must not hold up the chat's socket. The provider never sees it. */
export const TITLE_HEADER = "x-zodezidez-title"
const DEFAULT_CONNECT_TIMEOUT = 15_000
const DEFAULT_IDLE_TIMEOUT = 5 * 60_000
/**
 * Checked only when a request looks for a socket, so a running answer is not cut off by it.
 */
const DEFAULT_MAX_CONNECTION_AGE = 55 * 60_000
const CONNECTION_LIMIT_REACHED_CODE = "websocket_connection_limit_reached"

export interface Options {
  readonly httpFetch?: Fetch
  /**
   * Replaces the address for sockets only. Requests over HTTP keep their own.
   */
  readonly url?: string
  readonly connectTimeout?: number
  /** How long a request may be silent, and a socket unused. */
  readonly idleTimeout?: number
  readonly maxConnectionAge?: number
  /** How many failures in a row are tolerated. */
  readonly streamRetries?: number
}

/**
 * What the pool knows of one chat. It outlives the sockets, so that failures are counted across
 * connects.
 */
interface Entry {
  connection?: { readonly socket: WebSocket; readonly connectedAt: number; readonly speaksFor: string } | undefined
  lastUsedAt: number
  /**
   * A socket carries one request at a time. While this is set, further requests of the chat go
   * over HTTP.
   */
  busy: boolean
  /** The chat stays with HTTP. */
  fallback: boolean
  /**
   * Counts failures in a row. Any other ending sets it back to 0.
   */
  streamFailures: number
}

export type WebSocketFetch = Fetch & { readonly close: () => void; readonly remove: (sessionID: string) => void }

export const withoutInternalHeaders = (init: RequestInit | undefined) => {
  if (!init?.headers) return init
  const { [TITLE_HEADER]: _, ...headers } = normalizeHeaders(init.headers)
  return { ...init, headers }
}

/** A socket is signed once, when it opens. A refreshed token of the same user and account needs no new one. */
const speaksFor = (url: string, { authorization, "chatgpt-account-id": account }: Record<string, string>) =>
  JSON.stringify([url, account, account ? parseJwtClaims(authorization)?.sub : authorization])

/**
 * Ends the socket at once, without a closing handshake. The entry stays, with its failure count
 * and its fallback.
 */
const drop = (entry: Entry) => {
  entry.connection?.socket.terminate()
  entry.connection = undefined
}

/**
 * Throwing makes the stream count as broken, so the request can be tried again. For any other
 * error the event stands as it is.
 */
const refuseConnectionLimit = async ({ error }: Frame) => {
  if (!isRecord(error) || error.code !== CONNECTION_LIMIT_REACHED_CODE) return undefined
  throw new Error(typeof error.message === "string" ? error.message : CONNECTION_LIMIT_REACHED_CODE)
}

const errorAnswer = ({ status, headers, body }: WrappedError) =>
  new Response(status === 304 ? null : body, {
    status,
    headers: { "content-type": "application/json", ...normalizeHeaders(headers) },
  })

/**
 * The error is put into the body instead of being thrown, so a failed connect reaches the reader
 * in the same way as an answer that breaks off.
 */
const failedStream = (cause: unknown) =>
  eventStream(
    new ReadableStream({ start: (stream) => stream.error(new ResponseStreamError(errorMessage(cause), { cause })) }),
  )

export const createWebSocketFetch = (options: Options = {}): WebSocketFetch => {
  const { httpFetch = platformFetch, connectTimeout: timeout = DEFAULT_CONNECT_TIMEOUT, streamRetries = 5 } = options
  const { idleTimeout = DEFAULT_IDLE_TIMEOUT, maxConnectionAge = DEFAULT_MAX_CONNECTION_AGE } = options
  const pool = new Map<string, Entry>()
  const keyOf = (sessionID: string) => `${sessionID}:conversation`

  const forget = (key: string) => {
    const entry = pool.get(key)
    if (entry) drop(entry)
    pool.delete(key)
  }

  const prune = () => {
    for (const [key, { busy, fallback, lastUsedAt }] of pool) {
      // A chat that was moved to HTTP is kept, since forgetting it would let it start with sockets
      // again. A busy one is left to finish.
      if (!busy && !fallback && Date.now() - lastUsedAt >= idleTimeout) forget(key)
    }
  }
  // Looks at least once a minute, so with the defaults an unused socket may live for up to about
  // six minutes. `unref` keeps the timer from holding the process open.
  const pruning = setInterval(prune, Math.min(idleTimeout, 60_000)).unref()

  const socketOf = async (entry: Entry, url: string, init: RequestInit) => {
    const headers = normalizeHeaders(init.headers)
    const identity = speaksFor(url, headers)
    const known = entry.connection
    // The identity is a string, so a missing connection is unfit as well.
    const isFit = known?.speaksFor === identity && Date.now() - known.connectedAt < maxConnectionAge
    if (isFit && known.socket.readyState === known.socket.OPEN) return known.socket
    drop(entry)
    const socket = await connectResponsesWebSocket({ url: toWebSocketUrl(url), headers, timeout, signal: init.signal })
    entry.connection = { socket, connectedAt: Date.now(), speaksFor: identity }
    return socket
  }

  /** Gives nothing when this request's failure has moved the chat to HTTP. */
  const send = async (key: string, entry: Entry, url: string, init: RequestInit, body: Frame) => {
    // Each outcome of a request passes through here, or the chat would stay busy and never use its
    // socket again. With the default of 5 retries, the sixth failure in a row makes 6 > 5 and
    // moves the chat to HTTP. Only a completed answer leaves the socket open for the next request.
    const end = (how: "completed" | "ended" | "failed") => {
      entry.busy = false
      entry.lastUsedAt = Date.now()
      entry.streamFailures = how === "failed" ? entry.streamFailures + 1 : 0
      entry.fallback ||= entry.streamFailures > streamRetries
      // The chat may have been deleted while its socket was opening.
      if (how !== "completed" || pool.get(key) !== entry) drop(entry)
    }
    // Set before the first `await`, so a request that comes while the socket is still opening
    // already finds the chat busy.
    entry.busy = true
    entry.lastUsedAt = Date.now()

    let socket: WebSocket
    try {
      socket = await socketOf(entry, url, init)
    } catch (error) {
      // An abort is the caller's wish: it counts as no failure and is thrown on.
      end(isAbortError(error) ? "ended" : "failed")
      if (isAbortError(error)) throw error
      return entry.fallback ? undefined : failedStream(error)
    }

    // Holds the response back until the first event is known, because the status can no longer
    // change once it is returned. Only the first settlement counts; whatever comes later reaches
    // the reader through the body.
    const first = Promise.withResolvers<WrappedError | "streaming" | "invalid">()
    const response = streamResponsesWebSocket({
      socket,
      body,
      idleTimeout,
      signal: init.signal,
      onFirstEvent: (error) => first.resolve(error ?? "streaming"),
      // After an ending other than completion, such as an error event, the socket is not used
      // again.
      onTerminal: (event) => end(isCompletion(event) ? "completed" : "ended"),
      onConnectionInvalid: () => {
        end("failed")
        first.resolve("invalid")
      },
      onAbort: (error) => {
        end("ended")
        first.reject(error)
      },
      onRetryableTerminal: refuseConnectionLimit,
    })
    const decision = await first.promise
    // Nothing has reached the caller yet, so the request can still be sent over HTTP as a whole.
    // Below the limit, the caller gets the broken stream.
    if (decision === "invalid") return entry.fallback ? undefined : response
    // Only a status from 300 to 599 becomes an answer of its own. An error with any other stays in
    // the stream as an event.
    return decision !== "streaming" && decision.status >= 300 && decision.status < 600
      ? errorAnswer(decision)
      : response
  }

  const request: Fetch = async (target, given) => {
    const init = withoutInternalHeaders(given)
    // Read from `given`, because `init` has already lost the title mark that is checked below.
    const headers = normalizeHeaders(given?.headers)
    const url = urlOf(target)
    const sessionID = headers["x-session-affinity"] || headers["session-id"]
    const isTurn =
      init?.method === "POST" && new URL(url).pathname.endsWith("/responses") && headers[TITLE_HEADER] !== "true"
    const body = isTurn && sessionID && typeof init.body === "string" ? parseRecord(init.body) : undefined
    // A request without a chat, a readable JSON body or streaming has no use for a socket.
    if (!init || !sessionID || !body?.stream) return httpFetch(target, init)

    const key = keyOf(sessionID)
    const entry = pool.get(key) ?? { lastUsedAt: Date.now(), busy: false, fallback: false, streamFailures: 0 }
    pool.set(key, entry)
    // A busy chat does not queue its request. It gets nothing here, as does one that has fallen
    // back, and goes over HTTP.
    const response = entry.fallback || entry.busy ? undefined : await send(key, entry, options.url ?? url, init, body)
    return response ?? httpFetch(target, init)
  }

  return Object.assign(request, {
    remove: (sessionID: string) => forget(keyOf(sessionID)),
    close: () => {
      clearInterval(pruning)
      // A Map may lose entries while its keys are being walked, so each chat is still reached.
      for (const key of pool.keys()) forget(key)
    },
  })
}
