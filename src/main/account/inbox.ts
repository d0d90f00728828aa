// Polls the account's inbox and holds one message at a time. The message is dropped, and the next one fetched, only
// after the service has accepted the user's answer.

import { isPlainObject } from "@zodezidez/core/util/merge"
import type { InboxActionRequest, InboxActionResult, InboxMessage, InboxState } from "../../bridge/records/account.ts"
import { jsonOrNothing } from "../util/json.ts"
import { bearer, ConnectionError, requestAuthentication } from "./request.ts"

const INBOX_POLL_INTERVAL_MS = 60_000
const INBOX_REQUEST_TIMEOUT_MS = 12_000
const NOT_PROCESSED = "Не удалось обработать сообщение. Попробуйте ещё раз."

export interface InboxNeeds {
  readonly url: string
  readonly getToken: () => Promise<string>
  /** Removes the sign-in if it still has this token. */
  readonly clearToken: (token: string) => Promise<unknown>
  readonly publish: (state: InboxState) => void
  readonly openExternal: (url: string) => Promise<void>
  readonly safeExternalUrl: (url: string) => string
  readonly pollIntervalMs?: number
  readonly requestTimeoutMs?: number
}

/**
 * Fields that are not strings count as empty. Without an id or a text there is no message, while
 * an empty button or url is just left out: id "1", text " Hi " and url 5 give id "1" and text
 * "Hi".
 */
const parseInboxMessage = (body: unknown): InboxMessage | undefined => {
  if (!isPlainObject(body)) return undefined
  const fields = [body.id, body.text, body.button, body.url]
  const [id, text, button, url] = fields.map((value) => (typeof value === "string" ? value.trim() : ""))
  return id && text ? { id, text, ...(button && { button }), ...(url && { url }) } : undefined
}

const failed = (message: string, timeout = false): InboxActionResult => ({ status: "failed", message, timeout })

export class InboxPollingService {
  readonly #needs: InboxNeeds
  #activeMessage: InboxMessage | undefined
  /**
   * Goes up with every published change, clearing included, so showing a message and dropping it
   * makes 1 and then 2.
   */
  #revision = 0
  #timer: NodeJS.Timeout | undefined
  /** Aborts the requests under way at `stop`. */
  #stop = new AbortController()
  #isPolling = false
  #answering: Promise<InboxActionResult> | undefined

  constructor(needs: InboxNeeds) {
    this.#needs = needs
  }

  start() {
    if (this.#timer) return
    this.#timer = setInterval(() => this.#pollNow(), this.#needs.pollIntervalMs ?? INBOX_POLL_INTERVAL_MS)
    // The interval first fires after a full period, so the first poll is made by hand.
    void this.#pollNow()
  }

  stop() {
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#stop.abort()
    // An aborted controller stays aborted, so requests after another start need a new one.
    this.#stop = new AbortController()
  }

  getState(): InboxState {
    // The message is copied, so a receiver that alters it leaves the held one as it was.
    return { revision: this.#revision, ...(this.#activeMessage && { message: { ...this.#activeMessage } }) }
  }

  clear() {
    // Polls without a token come here each time; the check keeps them from publishing an unchanged
    // empty state.
    if (this.#activeMessage) this.#publish(undefined)
  }

  async respond(request: InboxActionRequest): Promise<InboxActionResult> {
    const message = this.#activeMessage
    if (message?.id !== request.id) return { status: "not-found" }
    // While an answer is under way, another one for the same message gets its result, whatever
    // action it asks for. The field is emptied at the end, so a failed answer can be tried again.
    this.#answering ??= this.#submitResponse(message, request)
      .catch((error) =>
        error instanceof ConnectionError && error.timedOut
          ? failed("Превышено время ожидания. Попробуйте ещё раз.", true)
          : failed(NOT_PROCESSED),
      )
      .finally(() => {
        this.#answering = undefined
      })
    return this.#answering
  }

  async #pollNow() {
    // A tick that finds the previous poll unfinished is skipped, so two polls can't both bring a
    // message.
    if (this.#isPolling) return
    this.#isPolling = true
    // Nobody waits for a message: after a failure the next tick asks again.
    await this.#poll(this.#stop.signal).catch(() => {})
    this.#isPolling = false
  }

  async #poll(stopped: AbortSignal) {
    const token = await this.#needs.getToken()
    if (stopped.aborted) return
    if (!token) return this.clear()
    // A held message waits for its answer; until then the token is still checked but the service
    // is not asked.
    if (this.#activeMessage) return

    const { ok, status, body } = await this.#request(token, stopped)
    if (status === 401) return this.#signInGone(token)
    const message = ok ? parseInboxMessage(jsonOrNothing(body)) : undefined
    // After a sign-out the message is another account's.
    if (message && token === (await this.#needs.getToken()) && !stopped.aborted) this.#publish(message)
  }

  async #submitResponse(message: InboxMessage, request: InboxActionRequest): Promise<InboxActionResult> {
    // Taken before the first await: a stop while the token is being read replaces the controller,
    // and the new signal would not abort this request.
    const stopped = this.#stop.signal
    const token = await this.#needs.getToken()
    if (!token) {
      this.clear()
      return { status: "not-found" }
    }
    const { ok, status } = await this.#request(token, stopped, request)
    if (status === 401) {
      await this.#signInGone(token)
      return failed("Сессия Velto завершена. Войдите снова.")
    }
    if (!ok) return failed(NOT_PROCESSED)

    // The link is looked at only after the service accepted the answer, and opened only for a
    // click. An empty result from safeExternalUrl opens nothing.
    const link = request.action === "click" && message.url && this.#needs.safeExternalUrl(message.url)
    // The service has the answer, so the message is done with even when no browser opens.
    if (link) await this.#needs.openExternal(link).catch(() => {})
    this.clear()
    return { status: "processed" }
  }

  /**
   * Both directions use the same address: without an answer this is the poll, with one it is a
   * POST of the answer as JSON.
   */
  #request(token: string, signal: AbortSignal, answer?: InboxActionRequest) {
    const headers = { ...bearer(token), "X-Velto-Client": "desktop" }
    const init = answer
      ? { method: "POST", headers: { ...headers, "Content-Type": "application/json" }, body: JSON.stringify(answer) }
      : { headers }
    const timeoutMs = this.#needs.requestTimeoutMs ?? INBOX_REQUEST_TIMEOUT_MS
    return requestAuthentication(this.#needs.url, init, { timeoutMs, signal })
  }

  async #signInGone(token: string) {
    // With createAccount's rejectToken this already clears the inbox if the token was still
    // stored; the clear below then finds nothing and publishes nothing.
    await this.#needs.clearToken(token)
    this.clear()
  }

  #publish(message: InboxMessage | undefined) {
    // Message and revision are set before publishing because getState reads both.
    this.#activeMessage = message
    this.#revision++
    this.#needs.publish(this.getState())
  }
}
