// Linked worktrees: further working directories of a repository.
import type { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type { Interface } from "./contract.ts"
import { resolvePath } from "./repositories.ts"
import { complaint, type Git } from "./runner.ts"
import { Worktree, WorktreeError } from "./schema.ts"

/**
 * Git's complaints about a worktree with uncommitted work, which it removes only with `--force`.
 */
const needsForce = /contains modified or untracked files|is dirty/i

export const make = (git: Git, discover: Interface["repo"]["discover"]): Interface["worktree"] => {
  // Runs a `git worktree` command and answers its output. Both ways to fail become a
  // `WorktreeError`: Git couldn't be run, or it ended with an exit code other than 0.
  const run = Effect.fnUntraced(function* (
    operation: WorktreeError["operation"],
    cwd: AbsolutePath,
    args: ReadonlyArray<string>,
    directory?: AbsolutePath,
  ) {
    const result = yield* git(["worktree", ...args], { cwd }).pipe(
      Effect.mapError((cause) => new WorktreeError({ operation, directory, message: cause.message, cause })),
    )
    if (result.exitCode === 0) return result.stdout.toString()
    const message = complaint(result, "Git failed")
    // Only a removal can be helped by force, so the same words in another operation don't set
    // this.
    const forceRequired = operation === "remove" && needsForce.test(message)
    return yield* new WorktreeError({ operation, directory, message, forceRequired })
  })

  return {
    create: Effect.fn("Git.worktree.create")(function* ({ repository, directory }) {
      // Without `--detach` Git would make a new branch named after the directory.
      yield* run("create", repository.worktree, ["add", "--detach", directory, "HEAD"], directory)
      // Git's success isn't enough: the caller needs the repository as `discover` describes it.
      const created = yield* discover(directory)
      if (created) return created
      const message = "Created worktree could not be opened"
      return yield* new WorktreeError({ operation: "create", directory, message })
    }),

    remove: Effect.fn("Git.worktree.remove")(function* ({ repository, directory, force }) {
      // The repository given may be the very worktree that goes away.
      yield* run("remove", repository.commonDirectory, ["remove", ...(force ? ["--force"] : []), directory], directory)
    }),

    list: Effect.fn("Git.worktree.list")(function* (repository) {
      const output = yield* run("list", repository.worktree, ["list", "--porcelain"])
      return output
        .split("\n")
        .filter((line) => line.startsWith("worktree "))
        .map((line, index) => {
          // Lines about commits and branches are gone by now, so the index counts worktrees. Git
          // lists the main one first, which makes index 0 the main one.
          const directory = resolvePath(repository.worktree, line.slice("worktree ".length))
          return new Worktree({ directory, kind: index === 0 ? "main" : "linked" })
        })
    }),
  }
}
