// The plugins that come with the server. They load before those of the configuration.
import { InstallationChannel } from "@zodezidez/core/installation/version"
import type { Plugin } from "@zodezidez-ai/plugin"
import { VeltoAuthPlugin } from "./zodezidez.ts"

export const internalPlugins: ReadonlyArray<{ readonly name: string; readonly plugin: Plugin }> = [
  { name: "VeltoAuthPlugin", plugin: VeltoAuthPlugin },
]

/** Builds that are not released yet try WebSockets out. */
export const experimentalWebSocketsEnabled = ({
  enabled,
  channel = InstallationChannel,
}: {
  readonly enabled: boolean
  readonly channel?: string
}) => enabled || ["local", "dev", "beta"].includes(channel)
