// Finds files of the packages that a project has installed.
import { existsSync, realpathSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { isForeign } from "./foreign.ts"
import { contains } from "./path.ts"

const requireIn = (directory: string) => createRequire(join(directory, "package.json"))

const find = (specifier: string, directory: string) => {
  try {
    const path = requireIn(directory).resolve(specifier)
    // The runtime remembers what it has found, and packages come and go while this process runs.
    return existsSync(path) ? path : undefined
  } catch {
    return undefined
  }
}

/**
 * The file that a specifier means for the modules of a directory. Packages above it that are a stranger's are left out,
 * and `skipped` is told.
 */
export const resolve = (specifier: string, directory: string, skipped?: (path: string) => void) => {
  const [name] = /^(@[^/]+\/)?[^/]+/.exec(specifier)!
  for (const folder of requireIn(directory).resolve.paths(specifier) ?? []) {
    const installed = join(folder, name)
    if (!existsSync(installed)) continue
    if (isForeign(installed, directory)) {
      skipped?.(installed)
      continue
    }
    const path = find(specifier, installed)
    // What the package doesn't have, the runtime looks for further up.
    if (path !== undefined && contains(realpathSync(installed), path)) return path
  }
  return undefined
}
