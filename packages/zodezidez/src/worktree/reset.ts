// Brings a linked worktree to the project's default branch and leaves nothing else in it.
import { join, resolve } from "node:path"
import type * as FSUtil from "@zodezidez/core/fs-util"
import { contains } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import type * as Git from "../git/index.ts"
import { locateWorktree, succeeded, type WorktreeGit } from "./git.ts"
import { canonical, isStrictlyInside } from "./paths.ts"
import type { StartScripts } from "./start.ts"

/** The paths that `git clean` says it could not remove. */
export const failedRemoves = (...texts: ReadonlyArray<string>) =>
  texts
    .flatMap((text) => text.split("\n"))
    .map((line) => /^warning:\s+failed to remove\s+(.+):\s/i.exec(line.trim())?.[1] ?? "")
    .map((path) => path.trim().replace(/^['"]|['"]$/g, ""))
    .filter((path) => path !== "")

const submoduleSteps = [
  [["update", "--init", "--recursive", "--force"], "Failed to update submodules"],
  [["foreach", "--recursive", "git", "reset", "--hard"], "Failed to reset submodules"],
  [["foreach", "--recursive", "git", "clean", "-fdx"], "Failed to clean submodules"],
] as const

export const make = (
  git: WorktreeGit,
  fs: FSUtil.Interface,
  defaultBranch: Git.Interface["defaultBranch"],
  scripts: StartScripts,
) => {
  /** The second clean reports what stays. */
  const prune = Effect.fnUntraced(function* (root: string, path: string) {
    const target = yield* canonical(resolve(root, path))
    if (isStrictlyInside(root, target)) yield* Effect.ignore(fs.remove(target, { recursive: true }))
  })

  const sweep = Effect.fnUntraced(function* (root: string) {
    const clean = git.attempt(root, ["clean", "-ffdx"])
    const first = yield* clean
    const stuck = first.exitCode === 0 ? [] : failedRemoves(first.stderr.toString(), first.stdout.toString())
    if (stuck.length === 0) return first
    yield* Effect.forEach(stuck, (path) => prune(root, path), { concurrency: "unbounded", discard: true })
    return yield* clean
  })

  const fetchDefault = Effect.fnUntraced(function* (worktree: string) {
    const branch = yield* defaultBranch(worktree)
    if (!branch) return yield* Effect.fail("Default branch not found")
    const { name, ref } = branch
    const slash = ref === name ? -1 : ref.indexOf("/")
    if (slash > 0)
      yield* git.run(worktree, ["fetch", "--", ref.slice(0, slash), ref.slice(slash + 1)], `Failed to fetch ${ref}`)
    return ref
  })

  /** Gives the worktree's path as Git lists it. */
  return Effect.fnUntraced(function* (worktree: string, directory: string) {
    const target = yield* canonical(directory)
    const entries = yield* git.list(worktree)
    const [main] = entries
    const entry = locateWorktree(entries, target)
    if (entry && main && contains(target, main.directory))
      return yield* Effect.fail("Cannot reset the primary workspace")
    // Without its `.git` file, Git would work on the checkout that the folder lies in.
    if (!entry || !(yield* fs.existsSafe(join(entry.path, ".git")))) return yield* Effect.fail("Worktree not found")

    const { path } = entry
    const ref = yield* fetchDefault(worktree)
    // A start script that still runs would write into the cleaned folder, and beside the one that the reset starts.
    yield* scripts.stop(path)
    yield* git.run(path, ["reset", "--hard", ref, "--"], "Failed to reset worktree to target")
    yield* succeeded(yield* sweep(target), "Failed to clean worktree")
    for (const [args, otherwise] of submoduleSteps) yield* git.run(path, ["submodule", ...args], otherwise)
    const { stdout } = yield* git.run(path, ["status", "--porcelain=v1"], "Failed to read git status")
    const changes = stdout.toString().trim()
    if (changes) return yield* Effect.fail(`Worktree reset left local changes:\n${changes}`)
    return path
  })
}
