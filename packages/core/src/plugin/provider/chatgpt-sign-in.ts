// The ChatGPT sign-ins as methods of the integration "openai". The protocol is in `oauth/chatgpt.ts`.
import type { OAuth } from "@zodezidez/schema/credential"
import { Deferred, Effect, type Scope } from "effect"
import * as Integration from "../../integration.ts"
import * as Page from "../../oauth/callback-page.ts"
import * as CallbackServer from "../../oauth/callback-server.ts"
import * as ChatGPT from "../../oauth/chatgpt.ts"
import { generatePKCE, randomState, type TokenAnswer, tokensOf } from "../../oauth/tokens.ts"
import { parseRecord } from "../../util/parse-record.ts"
import { abortable, refreshDeadline } from "./member.ts"

/**
 * Handed to each protocol call below, so that they word a refused request alike, with the status
 * only.
 */
const refused = (status: number) => `Request failed: ${status}`

/**
 * Reads the payload of a JWT, which is the second of its parts between dots and is encoded as
 * base64url.
 */
const claim = (token: string | undefined) => {
  const claims: Record<string, any> | undefined = parseRecord(
    Buffer.from(token?.split(".")[1] ?? "", "base64url").toString(),
  )
  // The order is the preference: the claim at the top level, then the one nested under the auth
  // claim, then the first organization. Values that are not strings are passed over.
  const ids = [
    claims?.chatgpt_account_id,
    claims?.[ChatGPT.AUTH_CLAIM]?.chatgpt_account_id,
    claims?.organizations?.[0]?.id,
  ]
  return ids.find((id): id is string => typeof id === "string")
}

/**
 * The access token is read only when the ID token is absent or names no account.
 */
const extractAccountID = ({ id_token, access_token }: TokenAnswer) => claim(id_token) ?? claim(access_token)

/** What the answer leaves out stays as it was. */
const credential = (methodID: Integration.MethodID, answer: TokenAnswer, previous?: OAuth): OAuth => {
  const accountID = extractAccountID(answer)
  // An account id in the answer replaces the whole metadata, not just that field. A refresh whose
  // tokens name no account keeps the earlier metadata, and a first sign-in without one gets no
  // metadata at all.
  const metadata = accountID === undefined ? previous?.metadata : { accountID }
  return { type: "oauth", methodID, ...tokensOf(answer, previous?.refresh), ...(metadata && { metadata }) }
}

interface Started {
  readonly url: string
  readonly instructions: string
  readonly tokens: Effect.Effect<TokenAnswer, unknown>
}

/**
 * Turns a way of starting into a full sign-in method. `start` runs when the user asks to authorize
 * and yields what to show at once; its `tokens` effect becomes the callback, which does the
 * waiting. Whatever `start` acquires belongs to the scope of the caller, so that scope has to stay
 * open until the callback is done.
 */
const method = (name: string, start: Effect.Effect<Started, unknown, Scope.Scope>): Integration.OAuthImplementation => {
  const id = Integration.MethodID.make(`chatgpt-${name}`)
  return {
    integrationID: Integration.ID.make("openai"),
    method: { id, type: "oauth", label: `ChatGPT Pro/Plus (${name})` },
    authorize: () =>
      Effect.map(start, ({ url, instructions, tokens }) => ({
        mode: "auto",
        url,
        instructions,
        callback: Effect.map(tokens, (answer) => credential(id, answer)),
      })),
    refresh: (value) =>
      abortable(async () => {
        // The deadline takes the place of the signal that `abortable` offers. The old credential
        // goes along to fill the gaps in the answer.
        const answer = await ChatGPT.refreshAccessToken(value.refresh, { signal: refreshDeadline(), refused })
        return credential(id, answer, value)
      }),
  }
}

/** The code that the browser brought back, or what is wrong with its return. */
const readCallback = (query: URLSearchParams, state: string) => {
  const error = query.get("error_description") ?? query.get("error")
  if (error) return new Error(error)
  const code = query.get("code")
  if (!code) return new Error("Missing authorization code")
  // A string means success and an `Error` means failure; `handle` tells them apart by
  // `instanceof`, so nothing is thrown inside the server.
  return query.get("state") === state ? code : new Error("Invalid OAuth state")
}

export const browser = method(
  "browser",
  Effect.gen(function* () {
    const pkce = generatePKCE()
    const state = randomState()
    // Links the request handler to the waiting callback. It can be settled once: the first return
    // to the callback path decides the attempt, even if it is an error, and a later one only gets
    // its page.
    const received = yield* Deferred.make<string, Error>()

    const handle = ({ pathname, searchParams }: URL) => {
      // Other requests, such as a browser asking for an icon, must not settle the attempt.
      if (pathname !== ChatGPT.CALLBACK_PATH) return CallbackServer.notFound
      const outcome = readCallback(searchParams, state)
      const failed = outcome instanceof Error
      Deferred.doneUnsafe(received, failed ? Effect.fail(outcome) : Effect.succeed(outcome))
      return failed
        ? CallbackServer.html(400, Page.error(outcome.message, { provider: "ChatGPT" }))
        : CallbackServer.html(200, Page.success({ provider: "ChatGPT" }))
    }
    // The server listens before the address is handed out, so the browser can't return too early.
    // Closing the scope closes it, also after a failure or an interruption.
    yield* Effect.acquireRelease(
      abortable(() => CallbackServer.listen({ host: "localhost", port: ChatGPT.OAUTH_PORT }, handle)),
      ({ close }) => Effect.sync(close),
    )

    const exchange = (code: string) =>
      abortable((signal) =>
        ChatGPT.exchangeCodeForTokens(code, ChatGPT.REDIRECT_URI, pkce.verifier, { signal, refused }),
      )
    return {
      url: ChatGPT.buildAuthorizeUrl(pkce, state),
      instructions: ChatGPT.BROWSER_INSTRUCTIONS,
      tokens: Effect.flatMap(Deferred.await(received), exchange),
    }
  }),
)

/**
 * The two steps have a signal each: the first belongs to the start, which is over by the time the
 * second one waits for the tokens.
 */
export const headless = method(
  "headless",
  Effect.map(
    abortable((signal) => ChatGPT.startDeviceSignIn({ signal, refused })),
    (started) => ({ ...started, tokens: abortable((signal) => started.tokens(signal)) }),
  ),
)
