// One request to the account service: a time limit that covers the body, and further attempts where they are asked for.
import { setTimeout as sleep } from "node:timers/promises"
import * as z from "zod"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"

const AUTH_REQUEST_TIMEOUT_MS = 15_000
const AUTH_REQUEST_ATTEMPTS = 3
const AUTH_RETRY_DELAY_MS = 500
const RETRYABLE_STATUSES = new Set([408, 429, 502, 503, 504])

/** Both base addresses come without a slash at the end. */
export interface AccountService {
  readonly api: string
  readonly website: string
  /** The app's version, which some requests name. */
  readonly version: string
}

export interface Answer {
  readonly status: number
  readonly ok: boolean
  readonly body: string
}

interface Limits {
  readonly retry?: boolean
  readonly timeoutMs?: number
  readonly signal?: AbortSignal | undefined
}

/** No whole answer came: the service was not reached, took too long, or the request was aborted. */
export class ConnectionError extends Error {
  readonly timedOut: boolean

  constructor(cause: unknown) {
    const timedOut = cause instanceof Error && cause.name === "TimeoutError"
    super(timedOut ? "Сервис не ответил вовремя" : "Не удалось связаться с сервисом", { cause })
    this.timedOut = timedOut
  }
}

const attempt = async (url: string, init: RequestInit, limits: Limits): Promise<Answer> => {
  const timeout = AbortSignal.timeout(limits.timeoutMs ?? AUTH_REQUEST_TIMEOUT_MS)
  const signal = limits.signal ? AbortSignal.any([timeout, limits.signal]) : timeout
  // Made outside the `try`: a malformed address is no failure of the connection.
  const request = new Request(url, init)
  try {
    const response = await fetch(request, { signal })
    return { status: response.status, ok: response.ok, body: await response.text() }
  } catch (error) {
    throw new ConnectionError(error)
  }
}

/** The last attempt's answer is given whatever its status. */
export const requestAuthentication = async (url: string, init: RequestInit, limits: Limits = {}): Promise<Answer> => {
  for (let number = 1; ; number++) {
    const isLast = !limits.retry || number === AUTH_REQUEST_ATTEMPTS
    try {
      const answer = await attempt(url, init, limits)
      if (isLast || !RETRYABLE_STATUSES.has(answer.status)) return answer
    } catch (error) {
      if (isLast || limits.signal?.aborted || !(error instanceof ConnectionError)) throw error
    }
    await sleep(AUTH_RETRY_DELAY_MS * number)
  }
}

/** For `catch`: tells a failed connection in the caller's words. */
export const explainConnection = (message: string) => (error: unknown) => {
  throw error instanceof ConnectionError ? new Error(message, { cause: error }) : error
}

const Refusal = z.object({ error: z.object({ message: z.string().trim().min(1) }) })

/** What the service itself says of its refusal. */
export const reasonGiven = ({ body }: Answer) => Refusal.safeParse(jsonOrNothing(body)).data?.error.message

/** Under this status the service tells the user in plain words what has failed behind it. */
const EXPLAINED = 424
export const isExplained = (error: unknown): error is HttpError =>
  error instanceof HttpError && error.status === EXPLAINED

/** The JSON of a successful answer. Any other status fails, with the service's explanation or "<failure> (<status>)". */
export const successBody = (answer: Answer, failure: string): unknown => {
  const { ok, status, body } = answer
  if (!ok) throw new HttpError((status === EXPLAINED && reasonGiven(answer)) || `${failure} (${status})`, status)
  return JSON.parse(body)
}

export const bearer = (token: string) => ({ Authorization: `Bearer ${token}` })

/** The headers of the requests that only a signed-in desktop app makes. */
export const desktopHeaders = ({ version }: AccountService, token: string) => {
  if (!token) throw new Error("Необходимо войти в Velto")
  return { ...bearer(token), "X-Velto-Platform": "desktop", "X-Velto-Desktop-Version": version }
}
