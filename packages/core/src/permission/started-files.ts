// The files behind the commands that the server starts by itself: MCP servers, formatters and language servers, as the
// configuration tells it to, and what Git runs: the filters, which every recorded state of the project passes, and hooks.
import { execFile } from "node:child_process"
import { stat } from "node:fs/promises"
import { resolve } from "node:path"
import { promisify } from "node:util"
import { invocation } from "../git/invocation.ts"
import { Path } from "../global.ts"
import { isPlainObject } from "../util/merge.ts"
import { ancestors, contains, expandHome } from "../util/path.ts"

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

/** What Git runs by the settings of a folder's repository. The app's own Git runs it too. */
const startedByGit = async (directory: string) => {
  const { args, env } = invocation(["config", "--list", "--show-origin", "-z"], {})
  const options = { cwd: directory, env: { ...process.env, ...env }, maxBuffer: Number.POSITIVE_INFINITY }
  // Without Git, no filter runs either.
  const { stdout } = await promisify(execFile)("git", [...args], options).catch(() => ({ stdout: "" }))
  // Each setting is two items: the file that it is in, and its name with its value.
  const items = stdout.split("\0")
  const after = (start: string, place: 0 | 1) =>
    items.filter((item, index) => index % 2 === place && item.startsWith(start)).map((item) => item.slice(start.length))
  const command = [...new Set([...after("file:", 0), ...after("filter.", 1), ...after("merge.", 1)])]
  // Git starts them in the top folder of the worktree.
  const tops = [...ancestors(directory)]
  const hooks = after("core.hookspath\n", 1).flatMap((path) =>
    tops.map((top) => resolve(top, expandHome(path, Path.home))),
  )
  return {
    commands: tops.map((cwd): Command => ({ command, cwd })),
    // Where hooks lie among everything else, the folder says nothing about a file.
    hooks: hooks.filter((path) => !contains(path, directory)),
  }
}

/**
 * Whatever file a command names, such as the script that its program runs, and the folders of hooks. An argument may be
 * a whole line of a shell.
 */
export const startedFiles = async (programs: ReadonlyArray<Programs>, directory: string) => {
  const configured = programs.flatMap(({ mcp, formatter, lsp }) => commandsIn({ mcp, formatter, lsp }))
  const git = await startedByGit(directory)
  const paths = [...configured, ...git.commands].flatMap(({ command, cwd = "" }) =>
    command
      .flatMap((argument) => [argument, ...argument.split(/[\s"'=;&|<>()]+/)])
      .map((word) => resolve(directory, cwd, expandHome(word, Path.home))),
  )
  const found = await Promise.all(paths.map(isFile))
  return [...paths.filter((_, index) => found[index]), ...git.hooks]
}
