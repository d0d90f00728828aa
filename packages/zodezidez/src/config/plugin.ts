// The plugins that configuration names: files in a configuration directory, and entries of the `plugin` list.
import { dirname, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import * as Glob from "@zodezidez/core/util/glob"
import type { Options, Spec } from "@zodezidez/core/v1/config/plugin"
import { isPathPluginSpec, parsePluginSpecifier, resolvePathPluginTarget } from "./plugin-spec.ts"

/** A plugin and where it was named. */
export interface Origin {
  readonly spec: Spec
  /** The layer of configuration, or the directory that holds the file. */
  readonly source: string
  readonly scope: "global" | "local"
}

/** The plugin files of a configuration directory, as file URLs. */
export const load = async (directory: string) => {
  const files = await Glob.scan("{plugin,plugins}/*.{ts,js}", {
    cwd: directory,
    absolute: true,
    dot: true,
    symlink: true,
  })
  return files.map((file) => pathToFileURL(file).href)
}

export const pluginSpecifier = (plugin: Spec): string => (typeof plugin === "string" ? plugin : plugin[0])
export const pluginOptions = (plugin: Spec): Options | undefined => (typeof plugin === "string" ? undefined : plugin[1])

/** Makes a path independent of the file that names it. Packages stay as they are. */
export const resolvePluginSpec = async (plugin: Spec, configFile: string): Promise<Spec> => {
  const spec = pluginSpecifier(plugin)
  if (!isPathPluginSpec(spec)) return plugin
  const url = spec.startsWith("file://") ? spec : pathToFileURL(resolve(dirname(configFile), spec)).href
  // A plugin that can't be found is reported when it is loaded.
  const target = await resolvePathPluginTarget(url).catch(() => url)
  return typeof plugin === "string" ? target : [target, plugin[1]]
}

const identity = (spec: string) => (spec.startsWith("file://") ? spec : parsePluginSpecifier(spec).pkg)

/** Keeps the last origin of each plugin, at its own place in the list. */
export const deduplicatePluginOrigins = (origins: ReadonlyArray<Origin>): Array<Origin> => {
  const last = new Map(origins.map((origin) => [identity(pluginSpecifier(origin.spec)), origin]))
  const kept = new Set(last.values())
  return origins.filter((origin) => kept.has(origin))
}
