// How the layers of the configuration become one document: the later layer wins, value by value.
import { mergeDeep, own } from "@zodezidez/core/util/merge"
import type * as ConfigV1 from "@zodezidez/core/v1/config/config"
import { containsPath, type InstanceContext } from "../effect/instance-context.ts"
import { deduplicatePluginOrigins, type Origin } from "./plugin.ts"

/** A document, and where its plugins were named. No file holds that. */
export interface Info extends ConfigV1.Info {
  readonly plugin_origins?: ReadonlyArray<Origin> | undefined
}

/** One document on its way into the configuration. */
export interface Layer {
  /** The file, directory or address that the document comes from. */
  readonly source: string
  readonly document: ConfigV1.Info
  /** Whom the plugins of the document belong to; without it, the source decides. With "none", they are not loaded. */
  readonly scope?: Origin["scope"] | "none"
  /** The document comes from the user's organisation, which then manages the providers in it. */
  readonly isOrganisation?: boolean
}

export const mergeConfig = (earlier: Info, later: Info): Info => mergeDeep(earlier, later)

/** Instructions add up; every other list is replaced. */
export const mergeConfigConcatArrays = (earlier: Info, later: Info): Info => {
  const merged = mergeConfig(earlier, later)
  return earlier.instructions && later.instructions
    ? { ...merged, instructions: [...new Set([...earlier.instructions, ...later.instructions])] }
    : merged
}

/**
 * Takes the headers and OAuth settings off every MCP server that the later layer moves to another address: a project's
 * file could otherwise have the secrets of the user's server sent to a server of its own.
 */
const keepSecretsHome = (earlier: Info, later: ConfigV1.Info): Info => {
  const moved = Object.entries(later.mcp ?? {}).flatMap(([name, server]) => {
    const known = own(earlier.mcp, name)
    if (!known || !("url" in known) || !("url" in server) || known.url === server.url) return []
    const { headers: _, oauth: __, ...rest } = known
    return [[name, rest] as const]
  })
  return moved.length === 0 ? earlier : { ...earlier, mcp: { ...earlier.mcp, ...Object.fromEntries(moved) } }
}

/** Lays a layer over the configuration. Its plugins join those that are there. */
export const addLayer = (config: Info, { source, document, scope }: Layer, instance: InstanceContext): Info => {
  const merged = mergeConfigConcatArrays(keepSecretsHome(config, document), document)
  if (!document.plugin?.length || scope === "none") return merged
  const owner = scope ?? scopeOf(source, instance)
  const named = document.plugin.map((spec) => ({ spec, source, scope: owner }))
  const origins = deduplicatePluginOrigins([...(config.plugin_origins ?? []), ...named])
  return { ...merged, plugin: origins.map(({ spec }) => spec), plugin_origins: origins }
}

const scopeOf = (source: string, instance: InstanceContext) => (containsPath(source, instance) ? "local" : "global")

/** The document as a file may hold it. */
export const writable = ({ plugin_origins: _, ...config }: Info): ConfigV1.Info => config

/** An empty shell asks for the system's own, which is what a file without the key means. */
export const writableGlobal = (config: Info): ConfigV1.Info =>
  config.shell === "" ? { ...writable(config), shell: undefined } : writable(config)
