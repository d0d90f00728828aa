// The requests to xAI's authorisation server: the sign-in by device code, and the refresh of its token.
import * as DevicePolling from "@zodezidez/core/oauth/device-polling"
import * as Settings from "@zodezidez/core/oauth/settings"
import { refusal, type TokenAnswer, USER_AGENT } from "@zodezidez/core/oauth/tokens"
import { parseRecord } from "@zodezidez/core/util/parse-record"

const SCOPE = "openid profile email offline_access grok-cli:access api:access"
const DEFAULT_LIFETIME_MS = 5 * 60_000
const SLOW_DOWN_MS = 5000

const post = (path: string, form: Record<string, string>, signal: AbortSignal | null = null) =>
  fetch(`${Settings.xaiIssuer()}/oauth2/${path}`, {
    method: "POST",
    headers: {
      "Content-Type": "application/x-www-form-urlencoded",
      Accept: "application/json",
      "User-Agent": USER_AGENT,
    },
    body: new URLSearchParams({ ...form, client_id: Settings.xaiClientID() }).toString(),
    signal,
  })

export interface Device {
  readonly device_code: string
  readonly user_code: string
  readonly verification_uri: string
  readonly verification_uri_complete?: string
  readonly expires_in?: number
  readonly interval?: number
}

export const requestDeviceCode = async () => {
  const response = await post("device/code", { scope: SCOPE, referrer: "zodezidez" })
  if (!response.ok) throw await refusal("xAI device code request failed", response)
  const device = (await response.json()) as Device
  if (!device.device_code || !device.user_code || !device.verification_uri) {
    throw new Error("xAI device code response is missing device_code / user_code / verification_uri")
  }
  return device
}

export const pollForToken = ({ device_code, expires_in, interval }: Device) => {
  let intervalMs = Math.max(1000, DevicePolling.milliseconds(interval) ?? DevicePolling.DEFAULT_INTERVAL_MS)
  const lifetimeMs = DevicePolling.milliseconds(expires_in) ?? DEFAULT_LIFETIME_MS
  return DevicePolling.poll({ lifetimeMs, timeoutText: "xAI device authorization timed out" }, async (signal) => {
    const response = await post("token", { grant_type: DevicePolling.GRANT_TYPE, device_code }, signal)
    if (response.ok) return { value: (await response.json()) as TokenAnswer }
    const { error, error_description } = parseRecord(await response.text()) ?? {}
    if (error === "slow_down") intervalMs += SLOW_DOWN_MS
    if (error === "slow_down" || error === "authorization_pending") {
      return { pauseMs: intervalMs + DevicePolling.OAUTH_POLLING_SAFETY_MARGIN_MS }
    }
    if (error === "access_denied" || error === "authorization_denied") {
      throw new Error("xAI device authorization was denied")
    }
    if (error === "expired_token") throw new Error("xAI device code expired - please re-run login")
    const said = error_description || error
    throw new Error(`xAI device token exchange failed (${response.status})${said ? `: ${said}` : ""}`)
  })
}

export const refreshAccessToken = async (refresh_token: string, signal: AbortSignal) => {
  const response = await post("token", { grant_type: "refresh_token", refresh_token }, signal)
  if (!response.ok) throw await refusal("xAI token refresh failed", response)
  return (await response.json()) as TokenAnswer
}
