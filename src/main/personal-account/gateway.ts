// Passes an agent server's chat request on to the user's endpoint, and the answer back as it comes. None of the
// request's headers go along.
import { once } from "node:events"
import type { IncomingMessage, ServerResponse } from "node:http"
import { setTimeout as sleep } from "node:timers/promises"
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { UsageTokens } from "../../bridge/records/account.ts"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { callPatiently, type Endpoint, isBusy, readRefusal, translateRefusal } from "./endpoint.ts"
import { readBody, whileConnected } from "./http.ts"
import { createUsageMeter } from "./usage-meter.ts"

const MAX_REQUEST_BYTES = 256 * 1024 * 1024

/** The pauses between attempts at a busy endpoint: a minute in all, in which a local server can load its model. */
const BUSY_PAUSES_MS = [1000, 2000, 4000, 8000, 15_000, 30_000]
const LONGEST_PAUSE_MS = 30_000

/** The agent server adds these for some model names; they are no fields of chat completions. */
const FOREIGN_FIELDS = ["promptCacheKey", "include", "reasoningSummary"]

const PASSED_HEADERS = ["content-type", "retry-after", "retry-after-ms"]

const passedHeaders = (answer: Response) =>
  Object.fromEntries([...answer.headers].filter(([name]) => PASSED_HEADERS.includes(name)))

const readChatRequest = async (request: IncomingMessage) => {
  const body = jsonOrNothing(String(await readBody(request, MAX_REQUEST_BYTES)))
  if (!isPlainObject(body)) throw new HttpError("Запрос должен быть объектом JSON.", 400)
  return Object.fromEntries(Object.entries(body).filter(([field]) => !FOREIGN_FIELDS.includes(field)))
}

/** What the endpoint asks for in seconds, if it does. */
const pauseAfter = (answer: Response, usual: number) => {
  const seconds = answer.headers.get("retry-after") ?? ""
  return /^\d+$/.test(seconds) ? Math.min(Number(seconds) * 1000, LONGEST_PAUSE_MS) : usual
}

/** `refusal` is the body of an answer that is no success. */
const ask = async (endpoint: Endpoint, body: string, signal: AbortSignal) => {
  for (let attempt = 0; ; attempt++) {
    const answer = await callPatiently(endpoint, "/chat/completions", { body, signal })
    const refusal = answer.ok ? undefined : await readRefusal(endpoint, answer)
    const pause = BUSY_PAUSES_MS[attempt]
    if (!isBusy(answer.status) || pause === undefined) return { answer, refusal }
    await sleep(pauseAfter(answer, pause), undefined, { signal })
  }
}

const complete = async (endpoint: Endpoint, body: Record<string, unknown>, signal: AbortSignal) => {
  const send = (fields: object) => ask(endpoint, JSON.stringify(fields), signal)
  const first = await send(body)
  const { max_tokens, ...rest } = body
  const wantsNewName = first.answer.status === 400 && first.refusal?.includes("max_completion_tokens")
  return wantsNewName && max_tokens !== undefined ? send({ ...rest, max_completion_tokens: max_tokens }) : first
}

export const relayChat = async (
  endpoint: Endpoint,
  request: IncomingMessage,
  response: ServerResponse,
  record: (tokens: UsageTokens) => void,
) => {
  const signal = whileConnected(response)
  const { answer, refusal } = await complete(endpoint, await readChatRequest(request), signal)
  const translated = refusal === undefined ? undefined : translateRefusal(answer.status, refusal)
  if (translated) throw translated
  response.writeHead(answer.status, passedHeaders(answer))
  if (refusal !== undefined) return void response.end(refusal)

  response.flushHeaders()
  const meter = createUsageMeter(answer.headers.get("content-type")?.includes("event-stream") ?? false)
  try {
    for await (const chunk of answer.body ?? []) {
      const hasRoom = response.write(chunk)
      meter.add(chunk)
      if (!hasRoom) await once(response, "drain", { signal })
    }
  } finally {
    record(meter.finish())
  }
  response.end()
}
