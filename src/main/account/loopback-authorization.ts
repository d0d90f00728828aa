// An authorization-code sign-in with PKCE (RFC 7636) whose answer comes back to a listener on the loopback address.
// The listener accepts one callback and then ends.
import { createHash, randomBytes, randomUUID } from "node:crypto"
import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import { FOREIGN_PEER, isOwnPeer } from "../util/own-peer.ts"
import { failurePage, respond, successPage } from "./callback-pages.ts"

const CALLBACK_PATH = "/oauth/callback"
/**
 * Five minutes. The timer starts once the listener is up and is cleared only by `end`, so it
 * covers the exchange as well as the wait for the browser.
 */
const AUTHORIZATION_TIMEOUT_MS = 300_000

interface Options {
  readonly authorizationUrl: string
  /** `ended` is aborted when the sign-in is cancelled or expires meanwhile. */
  readonly exchange: (code: string, verifier: string, redirectUri: string, ended: AbortSignal) => Promise<void>
}

export interface Authorization {
  /** The page to open in the browser. */
  readonly url: string
  readonly state: string
  /** Settles once: with the success of the exchange, or with the reason why the sign-in ended. */
  readonly wait: Promise<void>
  readonly cancel: () => void
}

export const signInFailureMessage = (error: unknown) =>
  (error instanceof Error && error.message) || "Не удалось завершить вход. Повторите попытку."

export const startLoopbackAuthorization = async ({ authorizationUrl, exchange }: Options): Promise<Authorization> => {
  const url = new URL(authorizationUrl)
  const state = randomUUID()
  // 48 bytes become 64 base64url characters, within the 43 to 128 that PKCE allows. Only the hash
  // goes into the page's address; the verifier itself is handed to `exchange`.
  const verifier = randomBytes(48).toString("base64url")

  // Port 0 lets the system choose a free port, so the redirect address can only be built after
  // "listening". If listening fails, `once` rejects and the start fails before there is a timer or
  // an outcome to settle.
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  if (!address || typeof address === "string") {
    server.close()
    throw new Error("Не удалось запустить локальный сервер авторизации.")
  }
  const redirectUri = `http://127.0.0.1:${address.port}${CALLBACK_PATH}`

  const outcome = Promise.withResolvers<void>()
  // A sign-in that is cancelled at once has nobody waiting for it.
  outcome.promise.catch(() => {})
  const ended = new AbortController()
  // Success, refusal, expiry, cancellation and a server error all finish here. The first call
  // decides and later ones return at the guard, so a `cancel` after success changes nothing. The
  // signal is aborted on success too, so it means "over" and not "failed".
  const end = (failure?: Error) => {
    if (ended.signal.aborted) return
    ended.abort(failure)
    clearTimeout(timer)
    server.close()
    // The last page leaves first.
    setImmediate(() => server.closeAllConnections())
    if (failure) outcome.reject(failure)
    else outcome.resolve()
  }
  const expire = () => end(new Error("Время ожидания авторизации истекло. Повторите попытку."))
  const timer = setTimeout(expire, AUTHORIZATION_TIMEOUT_MS)

  let accepted = false
  const handle = async (request: IncomingMessage, response: ServerResponse) => {
    // `request.url` is usually just a path and query, so it is resolved against the redirect
    // address. `URL.parse` gives null for a malformed one instead of throwing, and that ends in
    // the 404 below.
    const target = URL.parse(request.url ?? "", redirectUri)
    if (request.method !== "GET" || target?.pathname !== CALLBACK_PATH) {
      return respond(response, 404, "Not found", "text/plain; charset=utf-8")
    }
    const query = target.searchParams
    // A wrong `state` is answered but does not call `end`: the listener stays open and the genuine
    // callback can still arrive.
    if (query.get("state") !== state) {
      const message = "Не удалось подтвердить вход. Вернитесь в Zodez Idez и попробуйте ещё раз."
      return respond(response, 400, failurePage(message))
    }
    if (!(await isOwnPeer(request.socket))) return respond(response, 403, failurePage(FOREIGN_PEER))
    // Checked after the await above, with no await before the flag is set. Two callbacks may both
    // be waiting for the peer check, yet only the first to resume goes on to the exchange.
    if (accepted) return respond(response, 400, failurePage("Авторизация уже обрабатывается."))
    accepted = true

    const fail = (status: number, message: string) => {
      respond(response, status, failurePage(message))
      end(new Error(message))
    }
    const refusal = query.get("error") ?? query.get("message")
    if (refusal) return fail(400, refusal)
    const code = query.get("code")
    if (!code) return fail(400, "Сервис входа не вернул код авторизации.")
    try {
      // The same redirect address must go to the exchange as went into the page's address, because
      // OAuth compares the two.
      await exchange(code, verifier, redirectUri, ended.signal)
    } catch (error) {
      return fail(500, signInFailureMessage(error))
    }
    respond(response, 200, successPage)
    end()
  }
  server.on("request", handle).on("error", end)

  url.searchParams.set("state", state)
  url.searchParams.set("redirect_uri", redirectUri)
  url.searchParams.set("code_challenge", createHash("sha256").update(verifier).digest("base64url"))
  url.searchParams.set("code_challenge_method", "S256")
  return { url: url.href, state, wait: outcome.promise, cancel: () => end(new Error("Авторизация отменена.")) }
}
