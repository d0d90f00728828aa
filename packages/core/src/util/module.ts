// Finds files of the packages that a project has installed.
import { existsSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"

/** The file that a specifier means for the modules of a directory. */
export const resolve = (specifier: string, directory: string) => {
  try {
    const path = createRequire(join(directory, "package.json")).resolve(specifier)
    // The runtime remembers what it has found, and packages come and go while this process runs.
    return existsSync(path) ? path : undefined
  } catch {
    return undefined
  }
}
