// The sign-in to Copilot by GitHub's device code. GitHub's token is itself what Copilot takes, and does not expire.
import * as DevicePolling from "@zodezidez/core/oauth/device-polling"
import * as Settings from "@zodezidez/core/oauth/settings"
import { USER_AGENT } from "@zodezidez/core/oauth/tokens"
import type { OAuthMethod, Prompt } from "@zodezidez-ai/plugin"
import { orFailed } from "../sign-in/authorization.ts"
import type { Host } from "../sign-in/host.ts"
import { loginUrl, normalizeDomain, readAddress } from "./addresses.ts"

const { milliseconds, OAUTH_POLLING_SAFETY_MARGIN_MS: margin } = DevicePolling

const EXAMPLE = "company.ghe.com or https://company.ghe.com"

const prompts: ReadonlyArray<Prompt> = [
  {
    type: "select",
    key: "deploymentType",
    message: "Select GitHub deployment type",
    options: [
      { label: "GitHub.com", value: "github.com", hint: "Public" },
      { label: "GitHub Enterprise", value: "enterprise", hint: "Data residency or self-hosted" },
    ],
  },
  {
    type: "text",
    key: "enterpriseUrl",
    message: "Enter your GitHub Enterprise URL or domain",
    placeholder: EXAMPLE,
    when: { key: "deploymentType", op: "eq", value: "enterprise" },
    validate: (answer) => {
      if (!answer) return "URL or domain is required"
      const url = readAddress(answer)
      if (!url) return `Please enter a valid URL (e.g., ${EXAMPLE})`
      return url.host ? undefined : "Please enter a valid URL or domain"
    },
  },
]

/**
 * The client's id goes into every body. The first request passes no signal, while the polling
 * passes its own, so that a pending request can be ended with it.
 */
const post = (url: string, body: object, signal: AbortSignal | null = null) =>
  fetch(url, {
    method: "POST",
    headers: { Accept: "application/json", "Content-Type": "application/json", "User-Agent": USER_AGENT },
    body: JSON.stringify({ client_id: Settings.copilotClientID(), ...body }),
    signal,
  })

/**
 * The answer to the first request. The user gets the code and the address to enter it at, while
 * device_code stays here to fetch the token. Both times are in seconds and may be missing.
 */
interface Device {
  readonly verification_uri: string
  readonly user_code: string
  readonly device_code: string
  readonly interval?: number
  readonly expires_in?: number
}

/**
 * Asks until GitHub has decided. A returned value ends the polling, a pause leads to another
 * attempt, and an error thrown here gives up.
 */
const waitForToken = (login: string, { device_code, interval, expires_in }: Device) =>
  DevicePolling.poll({ lifetimeMs: milliseconds(expires_in) }, async (signal) => {
    const body = { device_code, grant_type: DevicePolling.GRANT_TYPE }
    const response = await post(`${login}/login/oauth/access_token`, body, signal)
    // GitHub reports a pending sign-in with a status of success and an error in the body, so any
    // other status is a real failure.
    if (!response.ok) throw new Error(`Device authorization failed: ${response.status}`)
    const answer = (await response.json()) as { access_token?: string; error?: string; interval?: number }
    if (answer.access_token) return { value: answer.access_token }
    // The margin is added to the server's interval, so as not to ask a moment too early.
    const usual = milliseconds(interval) ?? DevicePolling.DEFAULT_INTERVAL_MS
    if (answer.error === "slow_down") return { pauseMs: (milliseconds(answer.interval) ?? usual + 5000) + margin }
    // An answer with neither a token nor an error counts as still pending.
    if (!answer.error || answer.error === "authorization_pending") return { pauseMs: usual + margin }
    // What remains is final, such as a refusal by the user or an expired code.
    throw new Error(`Device authorization failed: ${answer.error}`)
  })

export const method = (host: Host): OAuthMethod => ({
  type: "oauth",
  label: "Login with GitHub Copilot",
  prompts,
  authorize: async ({ deploymentType, enterpriseUrl: given = "" } = {}) => {
    // Runs before any request, so an empty or malformed domain throws at once. For the public
    // service a given domain is ignored.
    const enterpriseUrl = deploymentType === "enterprise" ? normalizeDomain(given) : undefined
    const login = loginUrl(enterpriseUrl)
    const response = await post(`${login}/login/device/code`, { scope: "read:user" })
    if (!response.ok) throw new Error("Failed to initiate device authorization")
    // The answer is kept for the callback, which must poll the same host with this device code.
    const device = (await response.json()) as Device
    return {
      url: device.verification_uri,
      instructions: `Enter code: ${device.user_code}`,
      method: "auto",
      callback: orFailed(host, "GitHub Copilot", async () => {
        const token = await waitForToken(login, device)
        // The one token fills both fields, and requests send the one in refresh. The domain is
        // stored only for a company, and the address of the API is later built from it.
        return { type: "success", refresh: token, access: token, expires: 0, ...(enterpriseUrl && { enterpriseUrl }) }
      }),
    }
  },
})
