// The configuration keeps only a name of a server from the registry. What the library has seen of installed entries is
// remembered while the page lives, so that their rows can show title, page and logo.
import { SvelteMap } from "svelte/reactivity"
import type { RegistryServer } from "../../../../bridge/records/agent-settings.ts"
import type { Scope } from "../../../../bridge/records/common.ts"

type RegistryDetails = Pick<RegistryServer, "title" | "pageUrl" | "logoUrl">

const entries = new SvelteMap<string, RegistryDetails>()

const keyOf = (projectKey: string, scope: Scope, name: string) =>
  [scope, scope === "project" ? projectKey.trim() : "", name.trim()].join(":")

export const mcpRegistryEntryCache = {
  get: (projectKey: string, scope: Scope, name: string) => entries.get(keyOf(projectKey, scope, name)),
  set(projectKey: string, scope: Scope, name: string, { title, pageUrl, logoUrl }: RegistryDetails) {
    entries.set(keyOf(projectKey, scope, name), { title, pageUrl, ...(logoUrl && { logoUrl }) })
  },
}
