// The protocol of the ChatGPT sign-in, in the browser and by device code, as both generations of provider plugins use it.
import * as DevicePolling from "./device-polling.ts"
import * as Settings from "./settings.ts"
import { type PKCE, parseJwtClaims, type TokenAnswer, USER_AGENT } from "./tokens.ts"

/**
 * Fixed, since it is part of REDIRECT_URI: a listener on any other port would not get the
 * browser's return.
 */
export const OAUTH_PORT = 1455
export const CALLBACK_PATH = "/auth/callback"
export const REDIRECT_URI = `http://localhost:${OAUTH_PORT}${CALLBACK_PATH}`
export const BROWSER_INSTRUCTIONS = "Complete authorization in your browser. This window will close automatically."
export const AUTH_CLAIM = "https://api.openai.com/auth"

export interface Call {
  readonly signal?: AbortSignal | undefined
  /** The text for a refused request, in place of each step's own. */
  readonly refused?: ((status: number) => string) | undefined
}

/**
 * Only the challenge goes into the URL. The caller keeps the verifier for `exchangeCodeForTokens`,
 * and the state to compare with the one that comes back.
 */
export const buildAuthorizeUrl = ({ challenge }: PKCE, state: string) =>
  `${Settings.chatgptIssuer()}/oauth/authorize?${new URLSearchParams({
    response_type: "code",
    client_id: Settings.chatgptClientID(),
    redirect_uri: REDIRECT_URI,
    scope: "openid profile email offline_access",
    code_challenge: challenge,
    code_challenge_method: "S256",
    id_token_add_organizations: "true",
    codex_cli_simplified_flow: "true",
    state,
    originator: "zodezidez",
  })}`

/**
 * Both grants end here. The answer is cast, not checked; `tokensOf` is what rejects one without an
 * access token.
 */
const requestTokens = async (form: Record<string, string>, failure: string, { signal, refused }: Call) => {
  const response = await fetch(`${Settings.chatgptIssuer()}/oauth/token`, {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(form).toString(),
    signal: signal ?? null,
  })
  // A caller's `refused` text replaces the whole message, status included. Without it a 401 on
  // refresh reads "Token refresh failed: 401".
  if (!response.ok) throw new Error(refused?.(response.status) ?? `${failure}: ${response.status}`)
  return (await response.json()) as TokenAnswer
}

/**
 * `redirectURI` has to be the one under which the code was issued: REDIRECT_URI for the browser,
 * the issuer's own callback for a device code.
 */
export const exchangeCodeForTokens = (code: string, redirectURI: string, verifier: string, call: Call = {}) =>
  requestTokens(
    {
      grant_type: "authorization_code",
      code,
      redirect_uri: redirectURI,
      client_id: Settings.chatgptClientID(),
      code_verifier: verifier,
    },
    "Token exchange failed",
    call,
  )

/**
 * The answer may lack a new refresh token, so the caller has to hold on to this one; `tokensOf`
 * takes it as `previousRefresh`.
 */
export const refreshAccessToken = (refreshToken: string, call: Call = {}) =>
  requestTokens(
    { grant_type: "refresh_token", refresh_token: refreshToken, client_id: Settings.chatgptClientID() },
    "Token refresh failed",
    call,
  )

const askAboutDevice = (step: "usercode" | "token", body: object, signal: AbortSignal | undefined) =>
  fetch(`${Settings.chatgptIssuer()}/api/accounts/deviceauth/${step}`, {
    method: "POST",
    headers: { "Content-Type": "application/json", "User-Agent": USER_AGENT },
    body: JSON.stringify(body),
    signal: signal ?? null,
  })

/**
 * Takes the interval in seconds, as number or text, and adds the margin: "7" gives 7000 + 3000 =
 * 10000 ms. A missing, unreadable or zero interval falls back to the default, 5000 + 3000 = 8000
 * ms. A negative one is raised to 1000 ms before the margin.
 */
export const devicePause = (interval: unknown) =>
  Math.max(1000, Number.parseInt(String(interval), 10) * 1000 || DevicePolling.DEFAULT_INTERVAL_MS) +
  DevicePolling.OAUTH_POLLING_SAFETY_MARGIN_MS

/** Gets a code for the user to enter. `tokens` waits until they have. */
export const startDeviceSignIn = async ({ signal, refused }: Call = {}) => {
  const started = await askAboutDevice("usercode", { client_id: Settings.chatgptClientID() }, signal)
  if (!started.ok) throw new Error(refused?.(started.status) ?? "Failed to initiate device authorization")
  const { device_auth_id, user_code, interval, expires_in } = (await started.json()) as Record<string, unknown>

  // Has a signal of its own, because the one given to `startDeviceSignIn` covers just the request
  // for the code. The inner `signal` comes from `poll` and also fires when the code's lifetime is
  // over.
  const tokens = (signal?: AbortSignal) =>
    DevicePolling.poll({ lifetimeMs: DevicePolling.milliseconds(expires_in), signal }, async (signal) => {
      const response = await askAboutDevice("token", { device_auth_id, user_code }, signal)
      if (!response.ok) {
        // The body is not read, so it is cancelled to let go of the connection before the pause.
        await response.body?.cancel()
        // These two statuses count as "not answered yet" and keep the wait going. Any other
        // failure throws, which ends the polling at once.
        if (response.status === 403 || response.status === 404) return { pauseMs: devicePause(interval) }
        throw new Error(`Device authorization failed: ${response.status}`)
      }
      // In this flow the issuer supplies the verifier together with the code, so no PKCE pair is
      // generated here.
      const granted = (await response.json()) as { authorization_code: string; code_verifier: string }
      const redirectURI = `${Settings.chatgptIssuer()}/deviceauth/callback`
      // The exchange runs under the polling signal too: a cancellation or the deadline also breaks
      // it off.
      const call = { signal, refused }
      return {
        value: await exchangeCodeForTokens(granted.authorization_code, redirectURI, granted.code_verifier, call),
      }
    })
  return { url: `${Settings.chatgptIssuer()}/codex/device`, instructions: `Enter code: ${user_code}`, tokens }
}

/**
 * The first non-empty string wins, in this order: the top-level claim, the one under AUTH_CLAIM,
 * the id of the first organization. An empty or non-string id is passed over, and without claims
 * the result is undefined.
 */
export const extractAccountIdFromClaims = (claims: ReturnType<typeof parseJwtClaims>) =>
  [claims?.chatgpt_account_id, claims?.[AUTH_CLAIM]?.chatgpt_account_id, claims?.organizations?.[0]?.id].find(
    (id): id is string => typeof id === "string" && id !== "",
  )

/**
 * The access token is consulted only when the ID token is absent, unreadable or names no account.
 */
export const extractAccountId = ({ id_token, access_token }: TokenAnswer) =>
  extractAccountIdFromClaims(parseJwtClaims(id_token)) ?? extractAccountIdFromClaims(parseJwtClaims(access_token))
