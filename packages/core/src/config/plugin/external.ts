// Loads the user's own plugins, in the background: those that a document lists, and the files in the plugin folders.
import { pathToFileURL } from "node:url"
import { Effect } from "effect"
import * as Catalog from "../../catalog.ts"
import * as Config from "../../config.ts"
import { Flag } from "../../flag/flag.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import * as Npm from "../../npm.ts"
import { define } from "../../plugin/define.ts"
import type { Host, Plugin } from "../../plugin/host.ts"
import { fromPromise } from "../../plugin/promise.ts"
import { withoutCredentials } from "../../util/without-credentials.ts"
import { findFiles } from "../files.ts"
import type { Entry } from "../plugin.ts"
import { baseOf, pluginPath } from "./paths.ts"

/** `base` is what a relative path starts from. */
type Wanted = Entry & { readonly base: string }

const collect = Effect.fnUntraced(function* (entry: Config.Entry) {
  if (entry.type === "directory") {
    const files = yield* findFiles(yield* FSUtil.Service, entry.path, "{plugin,plugins}/*.{ts,js}")
    return files.map((file): Wanted => ({ package: file, base: entry.path }))
  }
  const base = baseOf(entry, (yield* Location.Service).directory)
  return (entry.info.plugins ?? []).map(
    (each): Wanted => ({ ...(typeof each === "string" ? { package: each } : each), base }),
  )
})

const entryPoint = Effect.fnUntraced(function* ({ package: name, base }: Wanted) {
  const path = pluginPath(name, base)
  return path ? pathToFileURL(path).href : (yield* (yield* Npm.Service).add(name)).entrypoint
})

/** Nothing for a module of another shape: plugins of the first generation lie in the same folders. */
const pluginOf = ({ default: plugin }: { readonly default?: any }): Plugin | undefined => {
  if (typeof plugin?.id !== "string") return undefined
  if (typeof plugin.effect === "function") return plugin
  return typeof plugin.setup === "function" ? fromPromise(plugin) : undefined
}

const load = Effect.fnUntraced(function* (host: Host, wanted: Wanted) {
  const url = yield* entryPoint(wanted)
  const plugin = url && pluginOf(yield* Effect.promise(() => import(url)))
  if (!plugin) return
  let isLoaded = false
  const effect = Effect.fnUntraced(function* (given: Host) {
    yield* plugin.effect({ ...given, options: structuredClone(wanted.options ?? {}) })
    isLoaded = true
  })
  // After a good load it is one of its transforms that failed, and that would fail every later rebuild too.
  yield* Effect.onError(host.plugin.add({ id: plugin.id, effect }), () =>
    isLoaded ? Effect.ignoreCause(host.plugin.remove(plugin.id)) : Effect.void,
  )
})

/** The kind of the error only: its message may quote the file or the options. */
const warnSkipped = (wanted: Wanted) => (error: unknown) =>
  Effect.logWarning("skipped plugin", {
    path: withoutCredentials(wanted.package),
    error: error instanceof Error ? error.name : typeof error,
  })

const loadAll = Effect.fnUntraced(function* (host: Host) {
  // The catalogue is the last registry of the boot. So these plugins stand after the built-in ones and hold up nobody.
  yield* (yield* Catalog.Service).filled.await
  for (const entry of yield* (yield* Config.Service).entries()) {
    for (const wanted of yield* collect(entry)) {
      yield* load(host, wanted).pipe(Effect.catchDefect(Effect.fail), Effect.catch(warnSkipped(wanted)))
    }
  }
})

export const ConfigExternalPlugin = define({
  id: "config-plugin",
  effect: (host) =>
    Effect.flatMap(Flag.ZODEZIDEZ_PURE, (pure) => (pure ? Effect.void : Effect.forkScoped(loadAll(host)))),
})
