// What the built-in plugins get beside the input of every plugin. The server's API can only overwrite a credential,
// and a refresh must not bring back one that the user has removed or replaced meanwhile.
import type { Hooks, PluginInput } from "@zodezidez-ai/plugin"
import type * as Auth from "../../auth/index.ts"

export interface Host {
  readonly get: (providerID: string) => Promise<Auth.Info | undefined>
  /** Writes only while the stored credential is the expected one, and tells whether it was. */
  readonly replace: (providerID: string, expected: Auth.Info, next: Auth.Info) => Promise<boolean>
  /** Logs a failure that the plugin lives with. */
  readonly warn: (message: string, error: unknown) => void
  readonly experimentalWebSockets: boolean
}

export type InternalPlugin = (input: PluginInput, host: Host) => Hooks | Promise<Hooks>
