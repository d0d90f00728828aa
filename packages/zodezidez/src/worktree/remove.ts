// Removes a linked worktree with its folder and its branch. Of the folders that Git does not list, only what is left over
// in this server's own folder for the project is deleted.
import { rm } from "node:fs/promises"
import type * as FSUtil from "@zodezidez/core/fs-util"
import { complaint } from "@zodezidez/core/git/runner"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { contains } from "@zodezidez/core/util/path"
import { Effect, Schedule } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import type * as InstanceStore from "../project/instance-store.ts"
import { type Listed, locateWorktree, type WorktreeGit } from "./git.ts"
import { canonical, isStrictlyInside, rootOf } from "./paths.ts"
import type { StartScripts } from "./start.ts"

/** Programs that have just been stopped may hold files for a moment, under Windows for longer. */
const cleanDirectory = (directory: string) =>
  Effect.tryPromise({ try: () => rm(directory, { recursive: true, force: true }), catch: errorMessage }).pipe(
    Effect.retry({ schedule: Schedule.spaced("100 millis"), times: process.platform === "win32" ? 49 : 4 }),
  )

export const make = (
  git: WorktreeGit,
  fs: FSUtil.Interface,
  instances: InstanceStore.Interface,
  scripts: StartScripts,
) => {
  /** Ends what works in the directory. Mostly no monitor runs there, and stopping it fails. */
  const vacate = Effect.fnUntraced(function* (directory: string) {
    yield* instances.disposeDirectory(directory)
    // After the disposal, which waits for a boot that is under way: the start scripts begin when that boot ends.
    yield* scripts.stop(directory)
    if (yield* fs.existsSafe(directory)) yield* git.attempt(directory, ["fsmonitor--daemon", "stop"])
  })

  /** Clones of one remote are one project and share its folder, but each lists only its own worktrees. */
  const isAnothersWorktree = Effect.fnUntraced(function* (target: string, root: string) {
    const { exitCode, stdout } = yield* git.attempt(target, ["rev-parse", "--show-toplevel"])
    return exitCode === 0 && isStrictlyInside(root, yield* canonical(stdout.toString().replace(/\r?\n$/, "")))
  })

  const removeLeftover = Effect.fnUntraced(function* (target: string, root: string, entries: ReadonlyArray<Listed>) {
    if (!(yield* fs.existsSafe(target))) return yield* vacate(target)
    const isPartOfOne = entries.some(
      ({ directory }) => isStrictlyInside(root, directory) && contains(directory, target),
    )
    if (!isStrictlyInside(root, target) || isPartOfOne || (yield* isAnothersWorktree(target, root))) {
      return yield* Effect.fail(`Not a worktree of this project: ${target}`)
    }
    yield* vacate(target)
    yield* cleanDirectory(target)
  })

  /** Git runs in the main checkout: the caller's own may be the one that goes. */
  const removeListed = Effect.fnUntraced(function* ({ path, directory, branch }: Listed, main: string) {
    yield* vacate(path)
    const removal = yield* git.attempt(main, ["worktree", "remove", "--force", path])
    if (removal.exitCode !== 0) {
      // Git may have given up on some files after it forgot the worktree.
      const failed = "Failed to remove git worktree"
      const left = yield* Effect.mapError(git.list(main, failed), (message) => complaint(removal, message))
      if (locateWorktree(left, directory)) return yield* Effect.fail(complaint(removal, failed))
    }
    yield* cleanDirectory(path)
    if (branch) yield* git.run(main, ["branch", "-D", "--", branch], "Failed to delete worktree branch")
  })

  return Effect.fnUntraced(function* ({ worktree, project }: InstanceContext, directory: string) {
    const target = yield* canonical(directory)
    const entries = yield* git.list(worktree)
    const [main] = entries
    const entry = locateWorktree(entries, target)
    if (!main || !entry) return yield* removeLeftover(target, yield* canonical(rootOf(project.id)), entries)
    if (contains(target, main.directory)) return yield* Effect.fail("Cannot remove the primary workspace")
    yield* removeListed(entry, main.path)
  })
}
