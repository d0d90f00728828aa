// Passes an agent server's chat request on to the user's endpoint, and the answer back as it comes. None of the
// request's headers go along.
import { once } from "node:events"
import type { IncomingMessage, ServerResponse } from "node:http"
import { setTimeout as sleep } from "node:timers/promises"
import { refusalStatus } from "@zodezidez/core/util/refusal"
import type { UsageTokens } from "../../bridge/records/account.ts"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { readBody } from "../util/read-body.ts"
import type { PersonalAccount } from "./account-store.ts"
import { type ChatRequest, toChatRequest } from "./chat-request.ts"
import { complaintIn } from "./complaint.ts"
import { callPatiently, isBusy, readLateRefusal, readRefusal, translateRefusal } from "./endpoint.ts"
import { whileConnected } from "./http.ts"
import { createRepairMemory } from "./repair-memory.ts"
import { createUsageMeter } from "./usage-meter.ts"

const MAX_REQUEST_BYTES = 256 * 1024 * 1024

/** The pauses between attempts at a busy endpoint: a minute in all, in which a local server can load its model. */
const BUSY_PAUSES_MS = [1000, 2000, 4000, 8000, 15_000, 30_000]
/** A server that has failed may do so at every attempt, and the user waits for its words. */
const FAILED_PAUSES_MS = [2000, 4000, 8000]
const LONGEST_PAUSE_MS = 30_000

const PASSED_HEADERS = ["content-type", "retry-after", "retry-after-ms"]

const passedHeaders = (answer: Response) =>
  Object.fromEntries([...answer.headers].filter(([name]) => PASSED_HEADERS.includes(name)))

const readChatRequest = async (request: IncomingMessage) => {
  const body = toChatRequest(jsonOrNothing(String(await readBody(request, MAX_REQUEST_BYTES))))
  if (!body) throw new HttpError("Запрос должен быть объектом JSON.", 400)
  return body
}

/** What the endpoint asks for in seconds, if it does. */
const pauseAfter = (answer: Response, usual: number) => {
  const seconds = answer.headers.get("retry-after") ?? ""
  return /^\d+$/.test(seconds) ? Math.min(Number(seconds) * 1000, LONGEST_PAUSE_MS) : usual
}

/** Called for each answer with what it has cost, and with the model that worked; one that only titles a chat has no tools. */
type OnAnswer = (tokens: UsageTokens, worker: string | undefined) => void

export const createChatRelay = () => {
  const attemptsAt = createRepairMemory()
  /** Chats whose last request has failed as often as it was made. A compaction that follows is tried once. */
  const failing = new Set<string>()

  /** `refusal` is the whole of an answer that is no success. */
  const complete = async (
    { endpoint, tokenDigest }: PersonalAccount,
    request: ChatRequest,
    chat: string,
    signal: AbortSignal,
  ) => {
    const hasTools = request.tools?.length > 0
    const isLastResort = failing.delete(chat) && !hasTools
    // Each sign-in has a token of its own, and learns anew.
    const attempts = attemptsAt(`${tokenDigest} ${request.model}`, request)
    const busyPauses = [...BUSY_PAUSES_MS]
    const failedPauses = isLastResort ? [] : [...FAILED_PAUSES_MS]
    for (;;) {
      const answer = await callPatiently(endpoint, "/chat/completions", { body: attempts.body(), signal })
      const refusal = await (answer.ok ? readLateRefusal : readRefusal)(endpoint, answer)
      if (refusal === undefined) {
        attempts.succeed()
        return { answer }
      }
      const status = refusalStatus(answer.status, refusal)
      // Whoever fails each time may do so over something that the request holds.
      const isLasting = status === 500 && failedPauses.length === 0 && !isLastResort
      const complaint = complaintIn(status, refusal, { hasTools, isLasting })
      if (complaint) {
        if (attempts.repair(complaint)) continue
        if (isLasting) failing.add(chat)
        return { answer, refusal, status, isAboutRequest: true }
      }
      const pause = isBusy(status) ? busyPauses.shift() : status === 500 ? failedPauses.shift() : undefined
      if (pause === undefined) return { answer, refusal, status }
      await sleep(pauseAfter(answer, pause), undefined, { signal })
    }
  }

  return async (account: PersonalAccount, request: IncomingMessage, response: ServerResponse, onAnswer: OnAnswer) => {
    const signal = whileConnected(response)
    const body = await readChatRequest(request)
    const chat = String(request.headers["x-zodezidez-session"])
    const { answer, refusal, status, isAboutRequest } = await complete(account, body, chat, signal)
    const translated = refusal === undefined ? undefined : translateRefusal(status, refusal, isAboutRequest)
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
    } catch (error) {
      if (!meter.isComplete()) throw error
    } finally {
      onAnswer(meter.finish(), body.tools?.length > 0 ? String(body.model) : undefined)
    }
    response.end()
  }
}
