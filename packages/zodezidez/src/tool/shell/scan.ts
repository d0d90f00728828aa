// Finds out what a command line needs permission for, and asks for it: first for the folders outside the project that
// it names, then for the commands themselves. Rules and the user decide.
import { posix, win32 } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { isOneCommand } from "@zodezidez/core/util/one-command"
import { normalizePath, windowsPath } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as BashArity from "../../permission/arity.ts"
import { below, externalDirectory } from "../file/external-directory.ts"
import type { ToolContext } from "../tool.ts"
import { pathArguments, pathOf, type Surroundings } from "./arguments.ts"
import { type Assignment, type Reading, read } from "./commands.ts"
import * as Grammar from "./grammar.ts"
import * as ShellID from "./id.ts"

export interface Scan {
  /** Folders outside the project. */
  readonly dirs: Set<string>
  /** The sources of the commands. */
  readonly patterns: Set<string>
  /** What is allowed from then on when the user answers "always". */
  readonly always: Set<string>
}

/** The variables that a command is started with. */
type Environment = Surroundings["environment"]

/**
 * The shells act on these though they have not inherited them: they look for programs there, or compute their values. A
 * value that is computed may run what an earlier command left in a variable.
 */
const shellVariables = new RegExp(
  `^(?:${[
    ...["(?:BASH|HIST|LC_|MAIL|PROMPT|READLINE_|TRY_BLOCK_|ZLE_|ZSH)\\w*", "[RS]?PS\\d", "OPT(?:ARG|ERR|IND)"],
    ...["(?:CD|F|MAN|MODULE_)?PATH", "(?:cd|f|man|mail|module_)?path", "ENV", "IFS", "LANG", "EXEC(?:IGNORE|SHELL)"],
    ...["(?:READ)?NULLCMD", "S?RANDOM", "SECONDS", "LINENO", "COLUMNS", "LINES", "TMOUT", "FUNCNEST", "GLOBIGNORE"],
    ...["SAVEHIST", "KEYTIMEOUT", "LISTMAX", "LOGCHECK", "DIRSTACKSIZE", "REPORT(?:MEMORY|TIME)", "E?[GU]ID", "SHLVL"],
  ].join("|")})$`,
)

/** Whether an assignment can make the shell run something, or change what a later command does. */
const acts = ({ name, text }: Assignment, environment: Environment) =>
  /[$`[]/.test(text) || Object.hasOwn(environment, name) || shellVariables.test(name)

/** The patterns for the commands of a text. `reading` is missing where nothing here can read its language. */
export const commandPatterns = (text: string, reading: Reading | undefined, environment: Environment = {}) => {
  const patterns = new Set<string>()
  const always = new Set<string>()
  for (const { parts, text, moves } of reading?.commands ?? []) {
    if (moves) continue
    patterns.add(text)
    const action = BashArity.prefix(parts.map((part) => part.text)).join(" ")
    // A wildcard would be one of the rule too, and a variable can stand for any command.
    if (!/[*?$`]/.test(action)) always.add(`${action} *`)
  }
  for (const other of reading?.others ?? []) patterns.add(other)
  for (const assignment of reading?.assignments ?? []) if (acts(assignment, environment)) patterns.add(assignment.text)
  const whole = text.trim()
  if (!reading?.complete && whole !== "") patterns.add(whole)
  // The blank keeps a rule for the first command, such as "git *", from allowing those that may come after it.
  if (!reading?.complete && !isOneCommand(whole)) patterns.add(` ${whole}`)
  return { patterns, always }
}

/** The Windows path that a POSIX shell of Windows means, by that shell's own account. */
const cygpath = Effect.fn("ShellTool.cygpath")(function* (shell: string, path: string) {
  const command = ChildProcess.make(shell, ["-lc", 'cygpath -w -- "$1"', "_", path], { stdin: "ignore" })
  return yield* AppProcess.use.run(command, { timeout: "10 seconds" }).pipe(
    Effect.map(({ stdout }) => stdout.toString().split("\n")[0]?.trim() || undefined),
    Effect.orElseSucceed(() => undefined),
  )
})

export const resolvePath = Effect.fn("ShellTool.resolvePath")(function* (text: string, base: string, shell: string) {
  if (process.platform !== "win32") return posix.resolve(base, text)
  const path = windowsPath(text)
  const translated = Shell.posix(shell) && path.startsWith("/") ? yield* cygpath(shell, path) : undefined
  return normalizePath(translated ?? win32.resolve(base, path))
})

const parse = Effect.fn("ShellTool.parse")((text: string, kind: ShellID.Kind, powershell: boolean) =>
  Effect.tryPromise({
    try: () => Grammar.parse(text, powershell ? "powershell" : "bash", (root) => read(root, text, kind)),
    catch: (cause) => (cause instanceof Error ? cause : new Error("Failed to parse command", { cause })),
  }),
)

const MAX_BASES = 32

/** Each change of directory doubles the folders. Of too many, those stay from which a path leaves the project soonest. */
const nearestToRoot = (directory: string, folders: ReadonlyArray<string>) => {
  const depth = (folder: string) => folder.split(/[\\/]/).length
  return [...new Set([directory, ...folders.toSorted((a, b) => depth(a) - depth(b))])].slice(0, MAX_BASES)
}

/** What a command line needs permission for when it runs in a directory. */
export const collect = Effect.fn("ShellTool.collect")(function* (
  text: string,
  directory: string,
  shell: string,
  instance: Pick<InstanceContext, "directory" | "worktree">,
  environment: Environment = process.env,
) {
  const fs = yield* FSUtil.Service
  const kind = ShellID.toKind(Shell.name(shell))
  const reading = yield* parse(text, kind, Shell.ps(shell))
  const surroundings: Surroundings = {
    kind,
    shell,
    directory,
    home: Global.Path.home,
    environment,
    platform: process.platform,
  }

  const dirs = new Set<string>()
  const add = Effect.fnUntraced(function* (path: string, type: "file" | "directory") {
    const outside = yield* Effect.promise(() => externalDirectory(path, instance, type))
    if (outside !== undefined) dirs.add(outside)
  })
  // A change of directory may fail, or end with its subshell, so a path is read from every folder that the shell may be in.
  let bases = [directory]
  for (const command of reading?.commands ?? []) {
    const named = new Set<string>()
    for (const argument of pathArguments(command, kind)) {
      const path = pathOf(argument, surroundings)
      if (path === undefined) continue
      for (const resolved of new Set(yield* Effect.forEach(bases, (base) => resolvePath(path, base, shell)))) {
        named.add(resolved)
        yield* Effect.logInfo("resolved path", { argument, resolved })
        yield* add(resolved, (yield* fs.isDir(resolved)) ? "directory" : "file")
      }
    }
    if (kind === "bash" && command.text === "cd") named.add(surroundings.home)
    if (command.moves) bases = nearestToRoot(directory, [...bases, ...named])
  }
  yield* add(directory, "directory")
  return { dirs, ...commandPatterns(text, reading, environment) } satisfies Scan
})

/** Fails when one of the permissions is refused. */
export const ask = Effect.fn("ShellTool.ask")(function* (
  context: Pick<ToolContext, "ask">,
  scan: Scan,
  command: string,
  /** Where it runs, as seen from the project's folder, when that is another one. */
  workdir?: string,
) {
  const directories = [...scan.dirs]
  if (directories.length > 0) {
    const patterns = directories.map(below)
    const metadata = { command, directories, patterns }
    yield* context.ask({ permission: "external_directory", patterns, always: patterns, metadata })
  }
  if (scan.patterns.size === 0) return
  const [patterns, always] = [[...scan.patterns], [...scan.always]]
  const metadata = { command, ...(workdir && { workdir }) }
  yield* context.ask({ permission: ShellID.ToolID, patterns, always, metadata })
})
