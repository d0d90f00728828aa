// Finds the outside programs that the server runs: those of the user first, then the ones that it installed itself.
import { delimiter } from "node:path"
import lookup from "which"
import { Path } from "../global.ts"
import { childEnvironment } from "./child-environment.ts"

type Environment = Readonly<Record<string, string | undefined>>

const searchPath = (environment: Environment) => environment.PATH ?? environment.Path

/** The path of the first executable of a name, looked for where a child process would find it. */
export const which = (name: string, environment?: Environment): string | undefined => {
  const inherited = childEnvironment()
  const path = searchPath(environment ?? {}) ?? searchPath(inherited)
  const extensions = { ...inherited, ...environment }
  return (
    lookup.sync(name, {
      nothrow: true,
      path: path ? `${path}${delimiter}${Path.bin}` : Path.bin,
      pathExt: extensions.PATHEXT ?? extensions.PathExt,
    }) ?? undefined
  )
}
