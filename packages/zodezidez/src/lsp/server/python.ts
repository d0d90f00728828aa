// The Python servers work with the interpreter of the project's virtual environment.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { type Finder, firstOf, fromNpm, onPath, type Site, start } from "./entry.ts"

/** The first virtual environment that has a program. */
const inEnvironment =
  (name: string) =>
  ({ root }: Pick<Site, "root">) => {
    const isWindows = process.platform === "win32"
    // An activated environment comes first, then the root's `.venv`, then `venv`. An unset
    // variable drops out, and an environment without the program is passed over for the next one.
    return [process.env.VIRTUAL_ENV, join(root, ".venv"), join(root, "venv")]
      .flatMap((environment) =>
        environment ? join(environment, isWindows ? `Scripts/${name}.exe` : `bin/${name}`) : [],
      )
      .find((path) => existsSync(path))
  }

const settings = (site: Site) => {
  // Without an interpreter the settings stay empty instead of naming a path that doesn't exist.
  const pythonPath = inEnvironment("python")(site)
  return pythonPath ? { pythonPath } : {}
}

/**
 * The `ty` on the user's path outranks the environment's.
 */
const findTy = firstOf(onPath("ty"), inEnvironment("ty"))
const tyWhenAsked: Finder = (site) => (site.flags.experimentalLspTy ? findTy(site) : undefined)

export const ty = start(tyWhenAsked, ["server"], settings)

export const pyright = start(
  firstOf(onPath("pyright-langserver"), fromNpm("pyright", "pyright-langserver")),
  ["--stdio"],
  settings,
)
