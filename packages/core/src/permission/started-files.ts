// The files behind the commands that the server starts by itself, as the configuration tells it to: MCP servers, formatters
// and language servers.
import { stat } from "node:fs/promises"
import { resolve } from "node:path"
import { Path } from "../global.ts"
import { isPlainObject } from "../util/merge.ts"
import { expandHome } from "../util/path.ts"

/** The settings of either generation that hold such commands. */
export interface Programs {
  readonly mcp?: unknown
  readonly formatter?: unknown
  readonly lsp?: unknown
}

interface Command {
  readonly command: ReadonlyArray<string>
  readonly cwd?: string
}

const commandsIn = (settings: unknown): ReadonlyArray<Command> => {
  if (!isPlainObject(settings)) return []
  return Array.isArray(settings.command)
    ? [settings as unknown as Command]
    : Object.values(settings).flatMap(commandsIn)
}

const isFile = (path: string) =>
  stat(path).then(
    (info) => info.isFile(),
    () => false,
  )

/** Whatever file a command names, such as the script that its program runs. An argument may be a whole line of a shell. */
export const startedFiles = async (programs: ReadonlyArray<Programs>, directory: string) => {
  const commands = programs.flatMap(({ mcp, formatter, lsp }) => commandsIn({ mcp, formatter, lsp }))
  const paths = commands.flatMap(({ command, cwd = "" }) =>
    command
      .flatMap((argument) => [argument, ...argument.split(/[\s"'=;&|<>()]+/)])
      .map((word) => resolve(directory, cwd, expandHome(word, Path.home))),
  )
  const found = await Promise.all(paths.map(isFile))
  return paths.filter((_, index) => found[index])
}
