// The service's side of a sign-in: the form, the code that it yields, and the code's exchange for a token. The account
// made this way lives in memory, with the sign-in under way, until the host keeps it.
import { randomBytes } from "node:crypto"
import type { IncomingMessage, ServerResponse } from "node:http"
import { isPlainObject } from "@zodezidez/core/util/merge"
import { HttpError } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { FOREIGN_PEER, isOwnPeer } from "../util/own-peer.ts"
import { readBody } from "../util/read-body.ts"
import { type Connection, type PersonalAccount, sha256 } from "./account-store.ts"
import { connect, type Fields, readFields } from "./form.ts"
import { formPage, refusalPage } from "./form-page.ts"
import { SMALL_BODY_BYTES, sendJson } from "./http.ts"

const CODE_LIFETIME_MS = 60_000
/**
 * Anchored at both ends, so only the port can vary. A redirect that passes has no query of its
 * own, which lets `serveForm` append "?" and its parameters directly.
 */
const REDIRECT_PATTERN = /^http:\/\/127\.0\.0\.1:\d{1,5}\/oauth\/callback$/
const STALE = "Эта ссылка для входа больше не действует. Вернитесь в Zodez Idez и нажмите «Войти» ещё раз."

interface Grant {
  readonly connection: Connection
  readonly challenge: string
  readonly redirectUri: string
  readonly expires: number
}

interface SignIn {
  readonly state: string
  /** By code. A form that was posted twice has two. */
  readonly grants: Map<string, Grant>
  /**
   * Set by `exchange`. When two codes of one sign-in are both exchanged, the later account
   * replaces the earlier.
   */
  account?: PersonalAccount
}

const randomSecret = () => randomBytes(32).toString("base64url")

const sendPage = (response: ServerResponse, status: number, page: string) => {
  response.writeHead(status, {
    "Cache-Control": "no-store",
    // `form-action` also governs the redirect to the app's listener.
    "Content-Security-Policy":
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self' http://127.0.0.1:*; frame-ancestors 'none'",
    "Content-Type": "text/html; charset=utf-8",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
  })
  response.end(page)
}

interface Needs {
  readonly isDurable: () => Promise<boolean>
  /** What the form shows at first. */
  readonly lastFields: () => Promise<Fields>
}

export const createAuthorization = ({ isDurable, lastFields }: Needs) => {
  // One sign-in at a time: a new one replaces this object, and the old grants and account go with
  // it.
  let underWay: SignIn | undefined

  /** Answers the function that ends the sign-in. */
  const expectSignIn = (state: string) => {
    const signIn = { state, grants: new Map() }
    underWay = signIn
    return () => {
      // Compared by identity, so ending an older sign-in late leaves a newer one alone.
      if (underWay === signIn) underWay = undefined
    }
  }

  const serveForm = async (request: IncomingMessage, response: ServerResponse, query: URLSearchParams) => {
    // Held across the awaits below, to notice afterwards whether this sign-in has ended or been
    // replaced.
    const signIn = underWay
    const redirectUri = query.get("redirect_uri") ?? ""
    const challenge = query.get("code_challenge_method") === "S256" && query.get("code_challenge")
    // With no sign-in under way and no `state` in the query, undefined is compared with null,
    // which still differ, so the request is refused.
    if (signIn?.state !== query.get("state") || !challenge || !REDIRECT_PATTERN.test(redirectUri)) {
      return sendPage(response, 400, refusalPage(STALE))
    }
    if (!(await isOwnPeer(request.socket))) {
      return sendPage(response, 403, refusalPage(FOREIGN_PEER))
    }
    if (request.method === "GET") {
      return sendPage(response, 200, formPage({ fields: await lastFields(), isDurable: await isDurable() }))
    }

    const fields = readFields(String(await readBody(request, SMALL_BODY_BYTES)))
    const outcome = await connect(fields)
    // The endpoint check may take seconds. A code granted now to a sign-in that is gone could
    // never be exchanged.
    if (signIn !== underWay) return sendPage(response, 400, refusalPage(STALE))
    if ("field" in outcome) {
      return sendPage(response, 422, formPage({ fields, problem: outcome, isDurable: await isDurable() }))
    }
    const code = randomSecret()
    signIn.grants.set(code, { connection: outcome, challenge, redirectUri, expires: Date.now() + CODE_LIFETIME_MS })
    // A 303 makes the browser follow with a GET, so the posted form, key included, is not sent on
    // to the listener.
    response.writeHead(303, { Location: `${redirectUri}?${new URLSearchParams({ code, state: signIn.state })}` }).end()
  }

  const exchange = async (request: IncomingMessage, response: ServerResponse) => {
    const body = jsonOrNothing(String(await readBody(request, SMALL_BODY_BYTES)))
    const field = (name: string) => (isPlainObject(body) && typeof body[name] === "string" ? body[name] : "")
    // The body is already read, so nothing from here on awaits and `underWay` cannot change
    // between the steps.
    const grant = underWay?.grants.get(field("code"))
    // Removed before the checks: a code works once, and a failed attempt uses it up too.
    underWay?.grants.delete(field("code"))
    // Without a grant the first comparison is undefined against a digest, so it fails and
    // `grant.redirectUri` is not reached.
    const isGood =
      grant?.challenge === sha256(field("code_verifier")) &&
      grant.redirectUri === field("redirect_uri") &&
      Date.now() < grant.expires
    if (!underWay || !isGood) throw new HttpError("Код авторизации недействителен.", 400)
    const token = randomSecret()
    // Only the digest is kept; the token itself leaves in the answer. `newAccount` yields this
    // account until the sign-in is ended, so it has to be read before that.
    underWay.account = { ...grant.connection, tokenDigest: sha256(token) }
    sendJson(response, { token })
  }

  return { expectSignIn, serveForm, exchange, newAccount: () => underWay?.account }
}
