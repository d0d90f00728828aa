// From the text that names a plugin in the configuration to the module that the plugin loader imports: where the plugin
// lies, which of its files is the entry, whether it fits this version, and whether its module is a plugin.

import { dirname, isAbsolute, join, resolve } from "node:path"
import * as Npm from "@zodezidez/core/npm"
import { Predicate } from "effect"
import * as SemVer from "semver"
import {
  isPathPluginSpec,
  parse,
  resolveDirectoryIndex,
  resolvePathPluginTarget,
  toPath,
  toUrl,
} from "../config/plugin-spec.ts"
import * as Filesystem from "../util/filesystem.ts"

export {
  INDEX_FILES,
  isAbsolutePath,
  isPathPluginSpec,
  parse,
  parsePluginSpecifier,
  resolveDirectoryIndex,
  resolvePathPluginTarget,
} from "../config/plugin-spec.ts"

export type PluginSource = "file" | "npm"
export type PluginKind = "server" | "tui"

export interface PluginPackage {
  readonly dir: string
  /** The path of `package.json`. */
  readonly pkg: string
  readonly json: Readonly<Record<string, unknown>>
}

export interface PluginEntry {
  readonly spec: string
  readonly source: PluginSource
  /** A file URL, or the path of an installed package's directory. */
  readonly target: string
  readonly pkg?: PluginPackage | undefined
  /** The module to load; absent when the plugin has nothing for the kind. */
  readonly entry?: string | undefined
}

/** The server has these built in now. */
export const DEPRECATED_PLUGIN_PACKAGES = ["zodezidez-chatgpt-login", "zodezidez-copilot-login"]

export const isDeprecatedPlugin = (spec: string) => DEPRECATED_PLUGIN_PACKAGES.some((name) => spec.includes(name))

export const pluginSource = (spec: string): PluginSource => (isPathPluginSpec(spec) ? "file" : "npm")

/** Where a plugin lies, after installing it when it is a package. */
export const resolvePluginTarget = async (spec: string) => {
  if (isPathPluginSpec(spec)) return resolvePathPluginTarget(spec)
  const parsed = parse(spec)
  const isBareName = parsed?.name && parsed.raw === parsed.name
  return (await Npm.add(isBareName ? `${spec}@latest` : spec)).directory
}

export const targetPath = (target: string) =>
  target.startsWith("file://") || isAbsolute(target) ? toPath(target) : undefined

export const resolveTargetDirectory = async (target: string) => {
  const path = targetPath(target)
  if (path === undefined) return undefined
  return (await Filesystem.statAsync(path))?.isDirectory() ? path : undefined
}

export const readPluginPackage = async (target: string): Promise<PluginPackage> => {
  const path = toPath(target)
  const dir = (await Filesystem.isDir(path)) ? path : dirname(path)
  const pkg = join(dir, "package.json")
  const json: unknown = await Filesystem.readJson(pkg)
  if (!Predicate.isObject(json)) throw new Error(`${pkg} does not hold an object`)
  return { dir, pkg, json }
}

const packageOrNone = (target: string) => readPluginPackage(target).catch(() => undefined)

/** An installed package has a manifest; a plugin given by its path may do without. */
const packageOf = (spec: string, target: string) =>
  pluginSource(spec) === "npm" ? readPluginPackage(target) : packageOrNone(target)

export const createPluginEntry = async (spec: string, target: string, kind: PluginKind): Promise<PluginEntry> => {
  const pkg = await packageOf(spec, target)
  const entry = await resolvePluginEntrypoint(spec, target, kind, pkg)
  return { spec, source: pluginSource(spec), target, pkg, entry }
}

export const resolvePluginEntrypoint = async (
  spec: string,
  target: string,
  kind: PluginKind,
  known?: PluginPackage,
): Promise<string | undefined> => {
  const pkg = known ?? (await packageOf(spec, target))
  if (!pkg) return target
  const named = resolvePackageEntrypoint(spec, kind, pkg)
  if (named) return named

  const directory = await resolveTargetDirectory(target)
  // A package that lists its entries has none that it doesn't list.
  const isListed = directory !== undefined && Predicate.isObject(pkg.json.exports)
  if (kind === "server" && !isListed) return target
  const isPath = pluginSource(spec) === "file"
  const index = isPath && directory !== undefined ? await resolveDirectoryIndex(directory) : undefined
  if (index !== undefined) return toUrl(index)
  return isPath && directory === undefined ? target : undefined
}

/** The entry that a manifest names for a kind. */
export const resolvePackageEntrypoint = (spec: string, kind: PluginKind, pkg: PluginPackage) => {
  const { exports } = pkg.json
  const exported = Predicate.isObject(exports) ? extractExportValue(exports[`./${kind}`]) : undefined
  const path = exported || (kind === "server" ? packageMain(pkg) : undefined)
  return path && resolvePackagePath(spec, path, kind, pkg)
}

export const extractExportValue = (value: unknown): string | undefined => {
  if (typeof value === "string") return value
  if (!Predicate.isObject(value)) return undefined
  return [value.import, value.default].find((path) => typeof path === "string")
}

export const packageMain = ({ json }: PluginPackage) =>
  typeof json.main === "string" && json.main.trim() !== "" ? json.main.trim() : undefined

export const resolveExportPath = (path: string, directory: string) => resolve(directory, toPath(path))

export const resolvePackagePath = (spec: string, path: string, kind: PluginKind, pkg: PluginPackage) =>
  toUrl(resolvePackageFile(spec, path, kind, pkg))

export const resolvePackageFile = (spec: string, path: string, kind: PluginKind, pkg: PluginPackage) => {
  const directory = Filesystem.resolve(pkg.dir)
  const file = Filesystem.resolve(resolveExportPath(path, directory))
  if (Filesystem.contains(directory, file)) return file
  throw new Error(`Plugin ${spec} resolved ${kind} entry outside plugin directory`)
}

export const checkPluginCompatibility = async (target: string, running: string, known?: PluginPackage) => {
  // Builds without a release number and versions before the first release fit everything.
  if (!SemVer.valid(running) || SemVer.major(running) === 0) return
  const engines = (known ?? (await packageOrNone(target)))?.json.engines
  const range = Predicate.isObject(engines) ? engines.zodezidez : undefined
  if (typeof range !== "string" || SemVer.satisfies(running, range)) return
  throw new Error(`Plugin requires zodezidez ${range} but running ${running}`)
}

export interface V1Plugin {
  readonly id?: unknown
  readonly server?: (...args: ReadonlyArray<any>) => unknown
  readonly tui?: (...args: ReadonlyArray<any>) => unknown
}

/** The module's default export when it is a plugin object. "detect" leaves modules of older forms to the caller. */
export const readV1Plugin = (
  module: Readonly<Record<string, unknown>>,
  spec: string,
  kind: PluginKind,
  mode: "strict" | "detect" = "strict",
): V1Plugin | undefined => {
  const plugin = module.default
  const isPlugin = Predicate.isObject(plugin)
  if (mode === "detect" && !(isPlugin && ["id", "server", "tui"].some((member) => member in plugin))) return undefined
  if (!isPlugin) throw new TypeError(`Plugin ${spec} must default export an object with ${kind}()`)
  for (const member of ["server", "tui"]) {
    if (plugin[member] !== undefined && typeof plugin[member] !== "function") {
      throw new TypeError(`Plugin ${spec} has invalid ${member} export`)
    }
  }
  if (plugin.server && plugin.tui) {
    throw new TypeError(`Plugin ${spec} must default export either server() or tui(), not both`)
  }
  if (!plugin[kind]) throw new TypeError(`Plugin ${spec} must default export an object with ${kind}()`)
  return plugin as V1Plugin
}

export const readPluginId = (id: unknown, spec: string) => {
  if (id === undefined) return undefined
  if (typeof id !== "string") throw new TypeError(`Plugin ${spec} has invalid id type ${typeof id}`)
  if (id.trim() === "") throw new TypeError(`Plugin ${spec} has an empty id`)
  return id.trim()
}

export const resolvePluginId = async (
  source: PluginSource,
  spec: string,
  target: string,
  id: string | undefined,
  known?: PluginPackage,
) => {
  if (id) return id
  if (source === "file") throw new TypeError(`Path plugin ${spec} must export id`)
  const { json, pkg } = known ?? (await readPluginPackage(target))
  const name = typeof json.name === "string" ? json.name.trim() : ""
  if (name === "") throw new TypeError(`Plugin package ${pkg} is missing name`)
  return name
}
