// How paths are read that a configuration names.
import { dirname, isAbsolute, join, resolve } from "node:path"
import { fileURLToPath } from "node:url"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Document } from "../../config.ts"

/** The folder of a document's file; for one that has no file, that of the location. */
export const baseOf = ({ path }: Document, directory: string) => (path ? dirname(path) : directory)

export const localPath = (path: string, base: string, home: string) =>
  AbsolutePath.make(path.startsWith("~/") ? join(home, path.slice(2)) : isAbsolute(path) ? path : resolve(base, path))

/** Where a plugin lies, or undefined for a package. */
export const pluginPath = (name: string, base: string) => {
  if (name.startsWith("file://")) return fileURLToPath(name)
  if (/^\.\.?\//.test(name)) return resolve(base, name)
  return isAbsolute(name) ? name : undefined
}

/** The files and folders that a document names as plugins. */
export const pluginPaths = (document: Document, directory: string) =>
  (document.info.plugins ?? []).flatMap((each) => {
    const name = typeof each === "string" ? each : each.package
    return pluginPath(name, baseOf(document, directory)) ?? []
  })
