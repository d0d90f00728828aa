// The checkout's installed packages, by their folders.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { ancestors } from "@zodezidez/core/util/path"
import { root } from "../build/paths.ts"

export interface Manifest {
  readonly name: string
  readonly version: string
  readonly license?: string | { readonly type: string }
  readonly dependencies?: Readonly<Record<string, string>>
  readonly optionalDependencies?: Readonly<Record<string, string>>
}

export const manifestOf = (folder: string): Manifest => JSON.parse(readFileSync(join(folder, "package.json"), "utf8"))

/**
 * Tests the folders in the order that `ancestors` yields them and takes the first hit; undefined
 * means that none of them holds the package.
 */
const findInstalled = (name: string, from: string) =>
  [...ancestors(from)].map((folder) => join(folder, "node_modules", name)).find(existsSync)

/** The folders of these packages and of all that they need. Of the optional ones npm has installed this platform's. */
export function withDependencies(names: ReadonlyArray<string>) {
  const folders = new Set<string>()
  const add = (name: string, from: string, isOptional: boolean) => {
    const folder = findInstalled(name, from)
    if (!folder && !isOptional) throw new Error(`${name} is not installed for ${from}`)
    // The installed folder is the key, not the name, so two versions of one package both stay in
    // the list. Adding it before the recursion ends cycles: when A needs B and B needs A, the
    // second visit to A returns here.
    if (!folder || folders.has(folder)) return
    folders.add(folder)
    const { dependencies, optionalDependencies = {} } = manifestOf(folder)
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) {
      // The search starts from the package that needs it. A name in both lists counts as optional,
      // so its absence doesn't throw.
      add(needed, folder, needed in optionalDependencies)
    }
  }
  for (const name of names) add(name, root, false)
  return [...folders]
}
