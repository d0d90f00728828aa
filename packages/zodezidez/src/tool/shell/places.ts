// Finds the folders outside the project that a command line names. What a path means depends on the folder in which its
// command runs, so the line is followed through all of its changes of folder.
import type * as AppProcess from "@zodezidez/core/process"
import { isHarmlessDevice } from "@zodezidez/core/util/devices"
import { contains } from "@zodezidez/core/util/path"
import type { Use } from "@zodezidez/core/util/rule-limits"
import { Effect } from "effect"
import type { InstanceContext } from "../../effect/instance-context.ts"
import { outsideFolder, ownFolders } from "../file/external-directory.ts"
import { leavesFolder, pathArguments, pathOf, type Surroundings, usesDevices } from "./arguments.ts"
import type { Command } from "./command.ts"
import type { Reading } from "./commands.ts"
import { Disk } from "./disk.ts"
import { type Flow, isPlainMove, needsOnlyFolder } from "./flow.ts"
import { type Removal, removalOf } from "./removals.ts"
import { resolvePath } from "./resolve-path.ts"

type Folders = ReadonlyArray<string>

/** Where the shell may be after a step has succeeded, and after it has failed: nowhere when it can't fail. */
interface After {
  readonly success: Folders
  readonly failure: Folders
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
  const { kind, shell, directory, environment } = surroundings
  const disk = new Disk()
  const find = (path: string) => Effect.promise(() => disk.find(path))

  /** What the line names, each with what is done there. */
  const named = new Map<string, Use>()
  /** Where commands run that may change something there. */
  const worked = new Set(redirects ? [directory] : [])
  /** Everywhere that the shell may have been. A change of folder that isn't plain can lead back there. */
  let seen: Folders = [directory]
  /** What the commands so far may have done to the folders that are there before the line runs. */
  const removals: Array<Removal> = []

  const name = (path: string, use: Use) => void named.set(path, named.get(path) === "write" ? "write" : use)

  /** The shell itself remembers by which link it came to a folder, and ".." may lead it back there. */
  const resolveFrom = Effect.fnUntraced(function* (path: string, base: string, { moves }: Command) {
    const remembered = yield* resolvePath(path, base, shell)
    if (!path.includes("..")) return [remembered]
    const followed =
      process.platform === "win32"
        ? yield* resolvePath(path, (yield* find(base)).real, shell)
        : yield* Effect.promise(() => disk.follow(path, base))
    return moves || flow.type === "unclear" ? [remembered, followed] : [followed]
  })

  const run = Effect.fnUntraced(function* (
    { command, inTurn }: Extract<Flow, { type: "command" }>,
    at: Folders,
  ): Effect.fn.Return<After, never, AppProcess.Service> {
    const targets = new Set<string>()
    for (const { text, use } of pathArguments(command, kind)) {
      const path = pathOf(text, surroundings)
      if (path === undefined) continue
      const paths = yield* Effect.forEach(at, (base) => resolveFrom(path, base, command))
      for (const resolved of new Set(paths.flat())) {
        targets.add(resolved)
        if (!named.has(resolved)) yield* Effect.logInfo("resolved path", { argument: text, resolved })
        const isDevice = usesDevices(command) && [resolved, (yield* find(resolved)).real].some(isHarmlessDevice)
        if (!isDevice) name(resolved, use)
      }
    }
    if (!leavesFolder(command) || redirects) for (const folder of at) worked.add(folder)
    const reals = (yield* Effect.forEach(targets, find)).map(({ real }) => real)
    const removal = removalOf(command, [...targets, ...reals], instance.directory)
    if (removal) removals.push(removal)
    if (!command.moves) return { success: at, failure: at }
    seen = nearestToRoot(seen, [...targets])
    if (targets.size === 0 || !isPlainMove(command, environment)) return { success: seen, failure: seen }
    const isThere = Effect.fnUntraced(function* (path: string) {
      const { isOpen, real } = yield* find(path)
      return isOpen && !removals.some((mayRemove) => mayRemove(path) || mayRemove(real))
    })
    const canRun = inTurn && needsOnlyFolder(command)
    const isSure = canRun && (yield* Effect.forEach(targets, isThere)).every(Boolean)
    return { success: nearestToRoot([...targets]), failure: isSure ? [] : at }
  })

  const follow = Effect.fnUntraced(function* (
    flow: Flow,
    at: Folders,
  ): Effect.fn.Return<After, never, AppProcess.Service> {
    if (flow.type === "command") return yield* run(flow, at)
    let now: After = { success: at, failure: [] }
    for (const step of flow.steps) {
      const next: After = yield* follow(step, now.success)
      const end = nearestToRoot(next.failure, next.success)
      now =
        flow.type === "chain"
          ? { success: next.success, failure: nearestToRoot(now.failure, next.failure) }
          : { success: end, failure: end }
    }
    return flow.type === "apart" ? { success: at, failure: at } : now
  })

  yield* follow(flow, [directory])
  name(directory, "read")

  const outside = new Map<string, Use>()
  const own = yield* Effect.promise(() => ownFolders(instance))
  for (const [path, use] of named) {
    const { real, type } = yield* find(path)
    const folder = outsideFolder(real, own, path === directory || type === "folder" ? "directory" : "file")
    if (folder !== undefined && outside.get(folder) !== "write") outside.set(folder, use)
  }
  for (const folder of worked) {
    const { real } = yield* find(folder)
    for (const each of outside.keys()) if (contains(each, real)) outside.set(each, "write")
  }
  return outside
})
