// The ways to connect OpenAI: a ChatGPT sign-in in the browser, one by device code, and a key.
import * as Page from "@zodezidez/core/oauth/callback-page"
import * as CallbackServer from "@zodezidez/core/oauth/callback-server"
import * as ChatGPT from "@zodezidez/core/oauth/chatgpt"
import { generatePKCE, randomState, type TokenAnswer, tokensOf } from "@zodezidez/core/oauth/tokens"
import type { AuthMethod, OAuthResult } from "@zodezidez-ai/plugin"
import { CALLBACK_TIMEOUT, INVALID_STATE, MISSING_CODE, orFailed } from "../sign-in/authorization.ts"
import type { Host } from "../sign-in/host.ts"

const provider = "ChatGPT"

/**
 * The browser sign-ins share this listener. An attempt keeps its state and verifier here until the
 * redirect comes back to be matched with them.
 */
const callbacks = CallbackServer.shared<{ readonly state: string; readonly verifier: string }, TokenAnswer>({
  host: "localhost",
  port: ChatGPT.OAUTH_PORT,
  timeoutText: CALLBACK_TIMEOUT,
  supersededText: "Superseded by a newer ChatGPT authorize request",
  handle: ({ pathname, searchParams: query }, take) => {
    if (pathname === "/cancel") {
      // Nobody may be waiting any more, and the page is answered all the same.
      take()?.fail("Login cancelled")
      return CallbackServer.text(200, "Login cancelled")
    }
    if (pathname !== ChatGPT.CALLBACK_PATH) return CallbackServer.notFound

    // The attempt is taken before the checks, so a visit to the callback path ends it whatever the
    // outcome: a wrong state fails it for good, and the user has to start again.
    const waiting = take()
    const fail = (status: number, message: string) => {
      waiting?.fail(message)
      return CallbackServer.html(status, Page.error(message, { provider }))
    }
    const [error, code] = [query.get("error"), query.get("code")]
    if (error) return fail(200, query.get("error_description") || error)
    if (!code) return fail(400, MISSING_CODE)
    // With no attempt waiting the left side is undefined, which equals neither a string nor the
    // null of a missing parameter, so this case fails here as well.
    if (waiting?.attempt.state !== query.get("state")) return fail(400, INVALID_STATE)
    // Hands on the promise of the exchange without awaiting it. The page is shown at once, and the
    // tokens reach whoever waits for the outcome.
    waiting.resolve(ChatGPT.exchangeCodeForTokens(code, ChatGPT.REDIRECT_URI, waiting.attempt.verifier))
    return CallbackServer.html(200, Page.success({ provider }))
  },
})

const success = (answer: TokenAnswer): OAuthResult => {
  const accountId = ChatGPT.extractAccountId(answer)
  // The key is left out altogether when no account is found, rather than set to undefined.
  return { type: "success", ...tokensOf(answer), ...(accountId && { accountId }) }
}

/**
 * A method is chosen by its position, 1 being the device code, so the order matters to callers.
 */
export const methods = (host: Host): ReadonlyArray<AuthMethod> => [
  {
    type: "oauth",
    label: "ChatGPT Pro/Plus (browser)",
    authorize: async () => {
      const [pkce, state] = [generatePKCE(), randomState()]
      // The attempt is registered before the URL is given out, so the listener knows the state
      // when the browser returns.
      const { outcome } = await callbacks.begin({ state, verifier: pkce.verifier })
      return {
        url: ChatGPT.buildAuthorizeUrl(pkce, state),
        instructions: ChatGPT.BROWSER_INSTRUCTIONS,
        method: "auto",
        callback: async () => success(await outcome()),
      }
    },
  },
  {
    type: "oauth",
    label: "ChatGPT Pro/Plus (headless)",
    // Needs no local port. The wait for the tokens starts only when `callback` is called.
    authorize: async () => {
      const { url, instructions, tokens } = await ChatGPT.startDeviceSignIn()
      const callback = orFailed(host, provider, async () => success(await tokens()))
      return { url, instructions, method: "auto", callback }
    },
  },
  { type: "api", label: "Manually enter API Key" },
]
