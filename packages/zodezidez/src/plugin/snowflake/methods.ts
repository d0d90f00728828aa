// The ways to connect a Snowflake account: a sign-in in the browser, and a pasted token.
import * as Page from "@zodezidez/core/oauth/callback-page"
import * as CallbackServer from "@zodezidez/core/oauth/callback-server"
import * as Settings from "@zodezidez/core/oauth/settings"
import { generatePKCE, randomText } from "@zodezidez/core/oauth/tokens"
import type { AuthMethod, TextPrompt } from "@zodezidez-ai/plugin"
import { CALLBACK_TIMEOUT, INVALID_STATE, MISSING_CODE, openBrowser, orFailed } from "../sign-in/authorization.ts"
import type { Host } from "../sign-in/host.ts"
import { type Attempt, authorizeUrl, exchangeCode, normalizeAccount } from "./issuer.ts"

const provider = "Snowflake"

const callbacks = CallbackServer.shared<Attempt, Awaited<ReturnType<typeof exchangeCode>>>({
  host: "127.0.0.1",
  port: 0,
  timeoutText: `Snowflake ${CALLBACK_TIMEOUT}`,
  supersededText: "Superseded by a newer Snowflake authorize request",
  handle: ({ pathname, searchParams: query }, take) => {
    if (pathname !== "/") return CallbackServer.notFound
    const waiting = take()
    const fail = (status: number, message: string) => {
      waiting?.fail(message)
      return CallbackServer.html(status, Page.error(message, { provider }))
    }
    const [error, code] = [query.get("error"), query.get("code")]
    if (waiting?.attempt.state !== query.get("state")) return fail(400, INVALID_STATE)
    if (error) return fail(200, query.get("error_description") || error)
    if (!code) return fail(400, MISSING_CODE)
    waiting.resolve(exchangeCode(waiting.attempt, waiting.port, code))
    return CallbackServer.html(200, Page.success({ provider }))
  },
})

const accountPrompt: TextPrompt = {
  type: "text",
  key: "account",
  message: "Snowflake Account Identifier",
  placeholder: "myorg-myaccount",
  validate: (answer) => (answer.trim() ? Settings.snowflakeAccountFault(normalizeAccount(answer)) : "Required"),
}

export const methods = (host: Host): ReadonlyArray<AuthMethod> => [
  {
    type: "oauth",
    label: "Login with Snowflake (External Browser)",
    prompts: [
      accountPrompt,
      { type: "text", key: "role", message: "Snowflake Role (optional)", placeholder: "PUBLIC" },
    ],
    authorize: async ({ account: given = "", role = "" } = {}) => {
      const account = normalizeAccount(given)
      const fault = account ? Settings.snowflakeAccountFault(account) : "Snowflake account is required"
      if (fault) throw new Error(fault)
      const attempt = { account, role: role.trim(), state: randomText(64), pkce: generatePKCE(64) }
      const { port, outcome } = await callbacks.begin(attempt)
      const url = authorizeUrl(attempt, port)
      openBrowser(url)
      return {
        url,
        instructions:
          "Complete Snowflake sign-in in your browser. ZodezIdez will capture the OAuth callback and store the bearer token automatically.",
        method: "auto",
        callback: orFailed(host, provider, async () => ({ type: "success", ...(await outcome()), accountId: account })),
      }
    },
  },
  { type: "api", label: "Paste PAT or bearer token manually", prompts: [accountPrompt] },
]
