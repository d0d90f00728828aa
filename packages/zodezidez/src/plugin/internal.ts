// The plugins that come with the server. They load before those of the configuration.
import { InstallationChannel } from "@zodezidez/core/installation/version"
import { AzureAuthPlugin, CloudflareAIGatewayAuthPlugin, CloudflareWorkersAuthPlugin } from "./cloud-keys.ts"
import { CopilotAuthPlugin } from "./copilot/copilot.ts"
import { DigitalOceanAuthPlugin } from "./digitalocean/digitalocean.ts"
import { CodexAuthPlugin } from "./openai/codex.ts"
import type { InternalPlugin } from "./sign-in/host.ts"
import { SnowflakeCortexAuthPlugin } from "./snowflake/snowflake.ts"
import { XaiAuthPlugin } from "./xai/xai.ts"
import { VeltoAuthPlugin } from "./zodezidez.ts"

export const internalPlugins: ReadonlyArray<{ readonly name: string; readonly plugin: InternalPlugin }> = [
  { name: "VeltoAuthPlugin", plugin: (input) => VeltoAuthPlugin(input) },
  { name: "CodexAuthPlugin", plugin: CodexAuthPlugin },
  { name: "CopilotAuthPlugin", plugin: CopilotAuthPlugin },
  { name: "CloudflareWorkersAuthPlugin", plugin: CloudflareWorkersAuthPlugin },
  { name: "CloudflareAIGatewayAuthPlugin", plugin: CloudflareAIGatewayAuthPlugin },
  { name: "AzureAuthPlugin", plugin: AzureAuthPlugin },
  { name: "DigitalOceanAuthPlugin", plugin: DigitalOceanAuthPlugin },
  { name: "SnowflakeCortexAuthPlugin", plugin: SnowflakeCortexAuthPlugin },
  { name: "XaiAuthPlugin", plugin: XaiAuthPlugin },
]

/** Builds that are not released yet try WebSockets out. */
export const experimentalWebSocketsEnabled = ({
  enabled,
  channel = InstallationChannel,
}: {
  readonly enabled: boolean
  readonly channel?: string
}) => enabled || ["local", "dev", "beta"].includes(channel)
