// What the text that names a plugin in the configuration means: a path, or a package with a version.
import { isAbsolute, join, resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import parseSpecifier, { type AliasResult } from "npm-package-arg"
import * as Filesystem from "../util/filesystem.ts"

export const INDEX_FILES = ["index.ts", "index.tsx", "index.js", "index.mjs", "index.cjs"]

/** A drive path counts on every platform, so that a shared configuration means the same everywhere. */
export const isAbsolutePath = (path: string) => isAbsolute(path) || /^[a-z]:[\\/]/i.test(path)

export const isPathPluginSpec = (spec: string) =>
  spec.startsWith("file://") || spec.startsWith(".") || isAbsolutePath(spec)

export const parse = (spec: string) => {
  try {
    return parseSpecifier(spec)
  } catch {
    return undefined
  }
}

export const parsePluginSpecifier = (spec: string): { pkg: string; version: string } => {
  const parsed = parse(spec)
  if (parsed?.type === "alias" && !parsed.name) {
    const { name, rawSpec } = (parsed as AliasResult).subSpec
    if (name) return { pkg: name, version: rawSpec === "" || rawSpec === "*" ? "latest" : rawSpec }
  }
  if (!parsed?.name) return { pkg: spec, version: "" }
  return { pkg: parsed.name, version: parsed.raw === parsed.name ? "latest" : parsed.rawSpec }
}

export const toUrl = (path: string) => pathToFileURL(path).href
export const toPath = (target: string) => (target.startsWith("file://") ? fileURLToPath(target) : target)

export const resolvePathPluginTarget = async (spec: string) => {
  const path = resolve(toPath(spec))
  // What isn't there is reported by the import.
  if (!(await Filesystem.isDir(path))) return spec.startsWith("file://") ? spec : toUrl(path)
  if (await Filesystem.exists(join(path, "package.json"))) return toUrl(path)
  const index = await resolveDirectoryIndex(path)
  if (index === undefined) throw new Error(`Plugin directory ${path} is missing package.json or index file`)
  return toUrl(index)
}

export const resolveDirectoryIndex = async (directory: string) => {
  for (const name of INDEX_FILES) {
    const path = join(directory, name)
    if (await Filesystem.exists(path)) return path
  }
  return undefined
}
