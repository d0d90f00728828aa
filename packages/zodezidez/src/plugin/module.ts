// What counts as a plugin in a loaded module: its default export, as an object with an id, or, in the older form, each
// of its exports.
import type { Plugin } from "@zodezidez-ai/plugin"
import { Predicate } from "effect"
import type { Loaded } from "./loader.ts"
import * as Shared from "./shared.ts"

/** Such plugins lie in the same folders, and are loaded by the location. */
const isSecondGeneration = (plugin: unknown) =>
  Predicate.isObject(plugin) && !plugin.server && typeof (plugin.effect ?? plugin.setup) === "function"

/** Throws when the module is no plugin. */
export const pluginsOf = async ({ mod, spec, source, target, pkg }: Loaded): Promise<ReadonlyArray<Plugin>> => {
  if (isSecondGeneration(mod.default)) return []
  const plugin = Shared.readV1Plugin(mod, spec, "server", "detect")
  if (!plugin) return [...new Set(Object.values(mod))].map(legacyPlugin)
  await Shared.resolvePluginId(source, spec, target, Shared.readPluginId(plugin.id, spec), pkg)
  return [(input, options) => plugin.server!(input, options) as ReturnType<Plugin>]
}

const legacyPlugin = (value: unknown): Plugin => {
  const plugin = Predicate.isObject(value) ? value.server : value
  if (typeof plugin !== "function") throw new TypeError("Plugin export is not a function")
  return (input, options) => plugin.call(value, input, options)
}
