// Finds the folders outside the project that a command line names. What a path means depends on the folder in which its
// command runs, so the line is followed through all of its changes of folder.
import { dirname, posix, win32 } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { isHarmlessDevice } from "@zodezidez/core/util/devices"
import { contains, normalizePath, windowsPath } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import type { Use } from "@zodezidez/core/util/rule-limits"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"
import type { InstanceContext } from "../../effect/instance-context.ts"
import { externalDirectory } from "../file/external-directory.ts"
import { leavesFolder, pathArguments, pathOf, type Surroundings, usesDevices } from "./arguments.ts"
import type { Command } from "./command.ts"
import type { Reading } from "./commands.ts"
import { type Flow, isPlainMove } from "./flow.ts"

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

/** Every step of a line may lead to the same places again, and each look at the disk takes its time. */
const rememberRealPaths = () => {
  const seen = new Map<string, Promise<string>>()
  return (path: string) => {
    const answer = seen.get(path) ?? realOrGiven(path)
    seen.set(path, answer)
    return answer
  }
}

/** As the system finds a path: ".." leaves the folder that a link has led to. */
const followPath = async (path: string, base: string, realOf: typeof realOrGiven) => {
  let at = path.startsWith("/") ? "/" : base
  for (const name of path.split("/")) at = name === ".." ? dirname(await realOf(at)) : posix.join(at, name)
  return at
}

type Folders = ReadonlyArray<string>

/** Where the shell may be after a step: when that has succeeded, and in any case. */
interface After {
  readonly success: Folders
  readonly end: Folders
}

const MAX_FOLDERS = 32

/** Each change of folder may double them. Of too many, those stay from which a path leaves the project soonest. */
const nearestToRoot = (...folders: ReadonlyArray<Folders>) => {
  const depth = (folder: string) => folder.split(/[\\/]/).length
  return [...new Set(folders.flat())].toSorted((a, b) => depth(a) - depth(b)).slice(0, MAX_FOLDERS)
}

/** The folders, each with what is done there. */
export const findOutside = Effect.fnUntraced(function* (
  { flow, redirects }: Pick<Reading, "flow" | "redirects">,
  surroundings: Surroundings,
  instance: Pick<InstanceContext, "directory" | "worktree">,
) {
  const fs = yield* FSUtil.Service
  const { kind, shell, directory, home, environment } = surroundings
  const outside = new Map<string, Use>()
  /** Where commands run that may change something there. */
  const worked = new Set(redirects ? [directory] : [])
  let seen: Folders = [directory]

  const realOf = rememberRealPaths()
  const outsideOf = new Map<string, string | undefined>()

  const add = Effect.fnUntraced(function* (path: string, use: Use) {
    if (!outsideOf.has(path)) {
      const type = path === directory || (yield* fs.isDir(path)) ? "directory" : "file"
      outsideOf.set(path, yield* Effect.promise(() => externalDirectory(path, instance, type)))
    }
    const folder = outsideOf.get(path)
    if (folder !== undefined) outside.set(folder, outside.get(folder) === "write" ? "write" : use)
  })

  /** The shell itself remembers by which link it came to a folder, and ".." may lead it back there. */
  const resolveFrom = Effect.fnUntraced(function* (path: string, base: string, { moves }: Command) {
    const remembered = yield* resolvePath(path, base, shell)
    if (!path.includes("..")) return [remembered]
    const followed =
      process.platform === "win32"
        ? yield* resolvePath(path, yield* Effect.promise(() => realOf(base)), shell)
        : yield* Effect.promise(() => followPath(path, base, realOf))
    return moves || flow.type === "unclear" ? [remembered, followed] : [followed]
  })

  const run = Effect.fnUntraced(function* (
    command: Command,
    at: Folders,
  ): Effect.fn.Return<After, never, AppProcess.Service> {
    const named = new Set<string>()
    for (const { text, use } of pathArguments(command, kind)) {
      const path = pathOf(text, surroundings)
      if (path === undefined) continue
      const paths = yield* Effect.forEach(at, (base) => resolveFrom(path, base, command))
      for (const resolved of new Set(paths.flat())) {
        named.add(resolved)
        yield* Effect.logInfo("resolved path", { argument: text, resolved })
        const real = yield* Effect.promise(() => realOf(resolved))
        if (usesDevices(command) && [resolved, real].some(isHarmlessDevice)) continue
        yield* add(resolved, use)
      }
    }
    if (!leavesFolder(command) || redirects) for (const folder of at) worked.add(folder)
    if (!command.moves) return { success: at, end: at }
    if (kind === "bash" && command.text === "cd") named.add(home)
    const isPlain = named.size > 0 && isPlainMove(command, environment)
    const end = nearestToRoot(at, [...named])
    seen = nearestToRoot(seen, end)
    return { success: isPlain ? nearestToRoot([...named]) : seen, end: isPlain ? end : seen }
  })

  const follow = Effect.fnUntraced(function* (
    flow: Flow,
    at: Folders,
  ): Effect.fn.Return<After, never, AppProcess.Service> {
    if (flow.type === "command") return yield* run(flow.command, at)
    let now: After = { success: at, end: at }
    for (const step of flow.steps) {
      const next: After = yield* follow(step, now.success)
      const end = nearestToRoot(now.end, next.end)
      now = { success: flow.type === "chain" ? next.success : end, end }
    }
    return flow.type === "apart" ? { success: at, end: at } : now
  })

  yield* follow(flow, [directory])
  yield* add(directory, "read")
  for (const folder of worked) {
    const real = yield* Effect.promise(() => realOf(folder))
    for (const each of outside.keys()) if (contains(each, real)) outside.set(each, "write")
  }
  return outside
})
