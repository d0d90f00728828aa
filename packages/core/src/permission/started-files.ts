// The files behind the commands that the server starts by itself: MCP servers, formatters and language servers, as the
// configuration tells it to, and the filters of Git, which every recorded state of the project passes.
import { execFile } from "node:child_process"
import { stat } from "node:fs/promises"
import { resolve } from "node:path"
import { promisify } from "node:util"
import { invocation } from "../git/invocation.ts"
import { Path } from "../global.ts"
import { isPlainObject } from "../util/merge.ts"
import { ancestors, expandHome } from "../util/path.ts"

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

/** The filters of a folder's repository, and the files that its settings come from: they may include one of the project. */
const gitCommands = async (directory: string): Promise<ReadonlyArray<Command>> => {
  const { args, env } = invocation(["config", "--list", "--show-origin", "-z"], {})
  const options = { cwd: directory, env: { ...process.env, ...env }, maxBuffer: Number.POSITIVE_INFINITY }
  // Without Git, no filter runs either.
  const { stdout } = await promisify(execFile)("git", [...args], options).catch(() => ({ stdout: "" }))
  // Each setting is two items: the file that it is in, and its name with its value.
  const items = stdout.split("\0")
  const command = items.flatMap((item, index) => {
    if (index % 2 === 0) return item.startsWith("file:") ? [item.slice("file:".length)] : []
    return item.startsWith("filter.") ? [item.slice(item.indexOf("\n") + 1)] : []
  })
  // Git starts them in the top folder of the worktree.
  return [...ancestors(directory)].map((cwd) => ({ command: [...new Set(command)], cwd }))
}

/** Whatever file a command names, such as the script that its program runs. An argument may be a whole line of a shell. */
export const startedFiles = async (programs: ReadonlyArray<Programs>, directory: string) => {
  const configured = programs.flatMap(({ mcp, formatter, lsp }) => commandsIn({ mcp, formatter, lsp }))
  const commands = [...configured, ...(await gitCommands(directory))]
  const paths = commands.flatMap(({ command, cwd = "" }) =>
    command
      .flatMap((argument) => [argument, ...argument.split(/[\s"'=;&|<>()]+/)])
      .map((word) => resolve(directory, cwd, expandHome(word, Path.home))),
  )
  const found = await Promise.all(paths.map(isFile))
  return paths.filter((_, index) => found[index])
}
