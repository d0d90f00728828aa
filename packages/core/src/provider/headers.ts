// Headers that both generations send to certain providers.
import { arch, platform, release } from "node:os"
import { InstallationVersion } from "../installation/version.ts"
import * as Address from "./addresses.ts"

type Headers = Readonly<Record<string, string>>

export const ANTHROPIC_BETA = {
  "anthropic-beta": "interleaved-thinking-2025-05-14,fine-grained-tool-streaming-2025-05-14",
}
export const CEREBRAS_INTEGRATION = { "X-Cerebras-3rd-Party-Integration": "zodezidez" }
export const LLMGATEWAY_SOURCE = { "X-Source": "zodezidez" }
export const NVIDIA_BILLING = { "X-BILLING-INVOKE-ORIGIN": "ZodezIdez" }

/** Aggregators show which application a request came from. */
export const attribution = (others: Headers = {}): Headers => {
  const address = Address.website()
  return { ...(address && { "HTTP-Referer": address }), "X-Title": "zodezidez", ...others }
}

export const lowerCaseAttribution = (): Headers =>
  Object.fromEntries(Object.entries(attribution()).map(([name, value]) => [name.toLowerCase(), value]))

/** Names the server, the part of it that sends, and the system. */
export const userAgent = (component: string) => ({
  "User-Agent": `zodezidez/${InstallationVersion} ${component} (${platform()} ${release()}; ${arch()})`,
})
