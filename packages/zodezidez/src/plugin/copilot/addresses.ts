// Where Copilot is reached: on GitHub's public service, or on a company's own domain.
import * as Settings from "@zodezidez/core/oauth/settings"

export const readAddress = (text: string) => URL.parse(text.includes("://") ? text.trim() : `https://${text.trim()}`)

/** Only host and port count: whatever else the address holds would change where the token goes. */
export const normalizeDomain = (text: string) => {
  const host = readAddress(text)?.host
  if (!host) throw new Error("Please enter a valid URL or domain")
  return host
}

export const loginUrl = (domain: string | undefined) => (domain ? `https://${domain}` : Settings.copilotLogin())

export const base = (enterpriseUrl?: string) =>
  enterpriseUrl ? `https://copilot-api.${normalizeDomain(enterpriseUrl)}` : Settings.copilotApi()
