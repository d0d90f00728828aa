// The user's OpenAI-compatible model server. Every request that carries the user's key is made here.
import { STATUS_CODES } from "node:http"
import { setTimeout as sleep } from "node:timers/promises"
import { fetch } from "@zodezidez/core/util/fetch"
import { isPlainObject } from "@zodezidez/core/util/merge"
import { ownRefusal } from "@zodezidez/core/util/refusal"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { readBody } from "../util/read-body.ts"

const ATTEMPTS = 3
const RETRY_DELAY_MS = 500
/** An agent in the middle of a turn asks again then. One that has only begun tells its user at once. */
const RETRY_AFTER_SECONDS = 3
/** A shorter key is a placeholder such as "none", which may well be a word of an error's text. */
const SHORTEST_SECRET = 8
/** Some servers quote what they refuse: all the model's earlier thoughts, for instance. */
const MAX_REFUSAL_BYTES = 4 * 1024 * 1024

export const UNREACHABLE = "Сервер моделей не отвечает. Проверьте, что он запущен."
export const REDIRECTED = "Сервер моделей перенаправляет запрос. Укажите при входе его конечный адрес."

export interface Endpoint {
  /** The base of "/models" and "/chat/completions", without a slash at the end. */
  readonly address: string
  /** Empty when the server needs none. */
  readonly key: string
}

interface Call {
  readonly signal: AbortSignal
  /** JSON text or a form; without one the request is a GET. */
  readonly body?: string | FormData
}

export const isRedirect = (status: number) => status >= 300 && status < 400

/** A redirect is answered, not followed: it could lead the key elsewhere. */
export const callEndpoint = ({ address, key }: Endpoint, path: string, { signal, body }: Call) =>
  fetch(address + path, {
    signal,
    redirect: "manual",
    headers: {
      ...(key && { Authorization: `Bearer ${key}` }),
      ...(typeof body === "string" && { "Content-Type": "application/json" }),
    },
    ...(body !== undefined && { method: "POST", body }),
  })

export const callPatiently = async (endpoint: Endpoint, path: string, call: Call) => {
  for (let attempt = 1; ; attempt++) {
    try {
      return await callEndpoint(endpoint, path, call)
    } catch {
      // The cause is one of the system's codes, which would tell the user no more.
      if (attempt === ATTEMPTS) throw new HttpError(UNREACHABLE, 424, RETRY_AFTER_SECONDS)
    }
    await sleep(RETRY_DELAY_MS * attempt, undefined, { signal: call.signal })
  }
}

/** Some servers quote the key. */
const withoutKey = (text: string, { key }: Endpoint) =>
  key.length >= SHORTEST_SECRET ? text.replaceAll(key, "***") : text

/** The body of an error answer. */
export const readRefusal = async (endpoint: Endpoint, answer: Response) => {
  // The status tells enough when the body breaks off.
  const text = await readBody(answer.body, MAX_REFUSAL_BYTES).then(String, () => "")
  return withoutKey(text, endpoint)
}

/** Other fields of the event may follow, such as its id. */
const FIRST_EVENT = /^data:(.*)\r?\n/m

const firstEvent = (text: string) => FIRST_EVENT.exec(text)?.[1] ?? text

/** What an error answer says, as a whole or in its first event. */
export const toldIn = (text: string) => jsonOrNothing(firstEvent(text))

/** The text of an answer up to its first event. The answer can still be read from its beginning. */
const readOpening = async (answer: Response) => {
  let text = ""
  try {
    for await (const part of answer.clone().body?.pipeThrough(new TextDecoderStream()) ?? []) {
      text += part
      if (FIRST_EVENT.test(text) || text.length > MAX_REFUSAL_BYTES) break
    }
  } catch {
    // An answer that breaks off does so again where it is passed on.
  }
  return text
}

/** Some servers answer 200 before they look at the request, and refuse it in the stream. Nothing for a good answer. */
export const readLateRefusal = async (endpoint: Endpoint, answer: Response) => {
  const text = await readOpening(answer)
  const told = toldIn(text)
  if (!isPlainObject(told) || !told.error) return undefined
  answer.body?.cancel().catch(() => {})
  return withoutKey(text, endpoint)
}

/** The endpoint's own words for a failure, in any of the usual forms; empty when it has none. */
export const refusalMessage = (status: number, body: string) => {
  const own = ownRefusal(firstEvent(body))
  const json = jsonOrNothing(own)
  const told = isPlainObject(json)
    ? [isPlainObject(json.error) ? json.error.message : json.error, json.message, json.detail]
    : [json === undefined && !own.trimStart().startsWith("<") ? own : undefined]
  const message = told.find((text) => typeof text === "string")?.trim() ?? ""
  return message === STATUS_CODES[status] ? "" : message
}

/** Above 501 a server is loading its model, is overloaded, or stands behind a proxy that has lost it. */
export const isBusy = (status: number) => status > 501

const finalFailure = (status: number, message: string) =>
  isBusy(status)
    ? `Сервер моделей сейчас недоступен. ${message}`.trim()
    : message || "Сервер моделей не смог выполнить запрос."

/**
 * Our answer in place of the endpoint's, for the statuses that would mislead: 401 signs the user out, 402 offers to top
 * up a balance that doesn't exist, and a 5xx is repeated without end while the page shows no reason.
 */
export const translateRefusal = (status: number, body: string, isAboutRequest = false) => {
  const message = refusalMessage(status, body)
  if (status === 401) {
    return new HttpError("Сервер моделей не принял ключ. Выйдите и войдите снова с действующим ключом.", 403)
  }
  if (status === 402) return new HttpError(message || "Сервер моделей требует оплаты.", 403)
  if (status >= 500) return new HttpError(finalFailure(status, message), isAboutRequest ? 400 : 424)
  return isRedirect(status) ? new HttpError(REDIRECTED, 424) : undefined
}
