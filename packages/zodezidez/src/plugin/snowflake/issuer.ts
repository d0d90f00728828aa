// The OAuth endpoints of a Snowflake account, used through the client that Snowflake provides for local applications.
import * as Settings from "@zodezidez/core/oauth/settings"
import { type PKCE, refusal, type TokenAnswer, tokensOf, USER_AGENT } from "@zodezidez/core/oauth/tokens"

const CLIENT_ID = "LOCAL_APPLICATION"
const USUAL_LIFETIME_SECONDS = 600

/** People paste the account's address as often as its identifier. */
export const normalizeAccount = (text: string) =>
  text
    .trim()
    .replace(/^https?:\/\//, "")
    .replace(/\.snowflakecomputing\.com\/?$/, "")
    .replace(/\/+$/, "")

export const scopeOf = (role: string) => {
  if (!role) return "refresh_token"
  if (/^[\w-]+$/.test(role)) return `refresh_token session:role:${role}`
  return `refresh_token session:role-encoded:${encodeURIComponent(role)}`
}

export interface Attempt {
  readonly account: string
  readonly role: string
  readonly state: string
  readonly pkce: PKCE
}

const redirectURI = (port: number) => `http://127.0.0.1:${port}/`

export const authorizeUrl = ({ account, role, state, pkce }: Attempt, port: number) =>
  `${Settings.snowflake(account)}/oauth/authorize?${new URLSearchParams({
    client_id: CLIENT_ID,
    response_type: "code",
    redirect_uri: redirectURI(port),
    scope: scopeOf(role),
    state,
    code_challenge: pkce.challenge,
    code_challenge_method: "S256",
  })}`

const requestTokens = async (account: string, step: string, form: Record<string, string>, signal?: AbortSignal) => {
  const response = await fetch(`${Settings.snowflake(account)}/oauth/token-request`, {
    method: "POST",
    headers: {
      "Content-Type": "application/x-www-form-urlencoded",
      Accept: "application/json",
      "User-Agent": USER_AGENT,
      Authorization: `Basic ${btoa(`${CLIENT_ID}:${CLIENT_ID}`)}`,
    },
    body: new URLSearchParams({ ...form, client_id: CLIENT_ID }).toString(),
    signal: signal ?? null,
  })
  if (!response.ok) throw await refusal(`Snowflake token ${step} failed`, response)
  return (await response.json()) as TokenAnswer
}

export const exchangeCode = async ({ account, pkce }: Attempt, port: number, code: string) => {
  const form = { grant_type: "authorization_code", code, redirect_uri: redirectURI(port), code_verifier: pkce.verifier }
  const answer = await requestTokens(account, "exchange", form)
  if (!answer.access_token) throw new Error("Snowflake token response did not include access_token")
  if (!answer.refresh_token) {
    throw new Error(
      "Snowflake token response did not include refresh_token. Ensure integration issues refresh tokens and scope includes refresh_token.",
    )
  }
  return tokensOf(answer, "", USUAL_LIFETIME_SECONDS)
}

export const refreshTokens = async (account: string, refresh_token: string, signal: AbortSignal) => {
  const answer = await requestTokens(account, "refresh", { grant_type: "refresh_token", refresh_token }, signal)
  if (!answer.access_token) throw new Error("Snowflake refresh response did not include access_token")
  return tokensOf(answer, refresh_token, USUAL_LIFETIME_SECONDS)
}
