// Brings the plugins that configuration names into the process, all at once. What fails is told to the caller together
// with the stage at which it happened, and keeps no other plugin from loading.
import { pathToFileURL } from "node:url"
import { InstallationVersion } from "@zodezidez/core/installation/version"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Predicate } from "effect"
import { type Origin, pluginOptions, pluginSpecifier } from "../config/plugin.ts"
import * as Filesystem from "../util/filesystem.ts"
import * as Shared from "./shared.ts"

export interface Plan {
  readonly spec: string
  readonly options: Readonly<Record<string, any>> | undefined
  /** The server has this plugin built in now. */
  readonly deprecated: boolean
}

export interface Candidate {
  readonly origin: Origin
  readonly plan: Plan
}

interface Located extends Plan {
  readonly source: Shared.PluginSource
  readonly target: string
  readonly pkg: Shared.PluginPackage | undefined
}

export interface Resolved extends Located {
  readonly entry: string
}

export interface Loaded extends Resolved {
  /** The exports of the plugin's module by name. */
  readonly mod: Readonly<Record<string, unknown>>
}

/** A plugin that has nothing for the wanted kind. */
export interface Missing extends Located {
  readonly message: string
}

type ResolveStage = "install" | "entry" | "compatibility"
export type FailureStage = ResolveStage | "load"

type Resolution =
  | { readonly ok: true; readonly value: Resolved }
  | { readonly ok: false; readonly stage: "missing"; readonly value: Missing }
  | { readonly ok: false; readonly stage: ResolveStage; readonly error: unknown }

export interface Report {
  readonly start?: (candidate: Candidate, retry: boolean) => void
  readonly missing?: (candidate: Candidate, retry: boolean, message: string, value: Missing) => void
  /** The resolved plugin comes with the stage "load". */
  readonly error?: (
    candidate: Candidate,
    retry: boolean,
    stage: FailureStage,
    error: unknown,
    resolved?: Resolved,
  ) => void
}

interface Request<A> {
  readonly kind: Shared.PluginKind
  /** Turns a loaded plugin into what the caller wants; without it, the loaded plugin is the value. */
  readonly finish?: ((loaded: Loaded, origin: Origin, retry: boolean) => A | Promise<A>) | undefined
  /** May supply a value for a plugin that has nothing for the kind. */
  readonly missing?: (
    missing: Missing,
    origin: Origin,
    retry: boolean,
  ) => A | undefined | Promise<A | undefined> | undefined
  readonly report?: Report | undefined
}

export const plan = ({ spec }: Pick<Origin, "spec">): Plan => ({
  spec: pluginSpecifier(spec),
  options: pluginOptions(spec),
  deprecated: Shared.isDeprecatedPlugin(pluginSpecifier(spec)),
})

export const resolve = async (plan: Plan, kind: Shared.PluginKind): Promise<Resolution> => {
  const { spec } = plan
  let stage: ResolveStage = "install"
  try {
    const target = await Shared.resolvePluginTarget(spec)
    if (!target) throw new Error(`Plugin ${spec} target is empty`)

    stage = "entry"
    const { source, entry, pkg } = await Shared.createPluginEntry(spec, target, kind)
    const located = { ...plan, source, target, pkg }
    if (!entry) {
      const message = `Plugin ${spec} does not expose a ${kind} entrypoint`
      return { ok: false, stage: "missing", value: { ...located, message } }
    }

    stage = "compatibility"
    if (source === "npm") await Shared.checkPluginCompatibility(target, InstallationVersion, pkg)
    return { ok: true, value: { ...located, entry } }
  } catch (error) {
    return { ok: false, stage, error }
  }
}

/** Manifests may name a directory, or a file without its ending. Node imports whole file names only. */
const entryFile = async (entry: string) => {
  const path = Shared.targetPath(entry) ?? entry
  if (!(await Filesystem.isDir(path))) {
    return !(await Filesystem.exists(path)) && (await Filesystem.exists(`${path}.js`)) ? `${path}.js` : path
  }
  const index = await Shared.resolveDirectoryIndex(path)
  if (index === undefined) throw new Error(`Plugin directory ${path} has no index file`)
  return index
}

/** A CommonJS module comes as one value, which is either the plugin or the record of its exports. */
const exportsOf = (namespace: Readonly<Record<string, unknown>>) => {
  const value = namespace["module.exports"]
  if (value === undefined) return namespace
  if (!Predicate.isObject(value) || ["id", "server", "tui"].some((member) => member in value)) return { default: value }
  const { __esModule: _, ...named } = value
  return named
}

export const load = async (
  resolved: Resolved,
): Promise<{ readonly ok: true; readonly value: Loaded } | { readonly ok: false; readonly error: unknown }> => {
  try {
    const mod = exportsOf(await import(pathToFileURL(await entryFile(resolved.entry)).href))
    if (Object.keys(mod).length === 0) throw new Error(`Plugin ${resolved.spec} module is empty`)
    return { ok: true, value: { ...resolved, mod } }
  } catch (error) {
    return { ok: false, error }
  }
}

interface Attempt<A> {
  readonly value?: A | undefined
  /** A second attempt may succeed, once the plugin's directory is complete. */
  readonly retry: boolean
}

const attempt = async <A>(
  candidate: Candidate,
  retry: boolean,
  { kind, finish, missing, report }: Request<A>,
): Promise<Attempt<A>> => {
  const { plan, origin } = candidate
  if (plan.deprecated) return { retry: false }
  report?.start?.(candidate, retry)

  const resolution = await resolve(plan, kind)
  if (!resolution.ok && resolution.stage === "missing") {
    const value = await missing?.(resolution.value, origin, retry)
    if (value === undefined) report?.missing?.(candidate, retry, resolution.value.message, resolution.value)
    return { value, retry: false }
  }
  if (!resolution.ok) {
    const { stage, error } = resolution
    report?.error?.(candidate, retry, stage, error)
    const isIncomplete = stage === "install" && errorMessage(error).includes("missing package.json or index file")
    return { retry: isIncomplete && Shared.isPathPluginSpec(plan.spec) }
  }

  const loaded = await load(resolution.value)
  if (!loaded.ok) {
    report?.error?.(candidate, retry, "load", loaded.error, resolution.value)
    return { retry: false }
  }
  return { value: finish ? await finish(loaded.value, origin, retry) : (loaded.value as A), retry: false }
}

/** Gives the values in the order of the items, without those that have none. */
export const loadExternal = async <A = Loaded>({
  items,
  wait,
  ...request
}: Request<A> & {
  readonly items: ReadonlyArray<Origin>
  /** Settles when directories that are still being prepared are complete. */
  readonly wait?: (() => Promise<unknown>) | undefined
}): Promise<Array<A>> => {
  const candidates = items.map((origin): Candidate => ({ origin, plan: plan(origin) }))
  const attempts = await Promise.all(candidates.map((candidate) => attempt(candidate, false, request)))

  let ready: Promise<unknown> | undefined
  const values: Array<A | undefined> = []
  for (const [index, candidate] of candidates.entries()) {
    const first = attempts[index]!
    if (!wait || !first.retry) {
      values.push(first.value)
      continue
    }
    ready ??= wait()
    await ready
    values.push((await attempt(candidate, true, request)).value)
  }
  return values.filter((value) => value !== undefined) as Array<A>
}
