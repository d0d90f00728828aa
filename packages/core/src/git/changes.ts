// Uncommitted work as one patch: taken from a worktree, applied in another, and discarded where it came from.
import { join, relative } from "node:path"
import type { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import * as FSUtil from "../fs-util.ts"
import type { RunResult } from "../process.ts"
import { realTarget } from "../util/real-path.ts"
import type { Interface } from "./contract.ts"
import { copyIndex } from "./index-copy.ts"
import { excludeLine } from "./left-out.ts"
import { ownFolders } from "./own-folders.ts"
import { complaint, type Git, items, type Options, toInput } from "./runner.ts"
import { ChangeSet, PatchError, type Repository } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

export const make = (git: Git, fs: FSUtil.Interface): Interface["change"] => {
  /** How one operation runs Git and fails. */
  const runner = (operation: PatchError["operation"], directory: AbsolutePath) => {
    const failed = (cause: Error) => new PatchError({ operation, directory, message: cause.message, cause })
    const run = (
      args: ReadonlyArray<string>,
      options: Options,
      otherwise: string,
    ): Effect.Effect<RunResult, PatchError> =>
      git(args, options).pipe(
        Effect.mapError(failed),
        Effect.flatMap((result) =>
          result.exitCode === 0
            ? Effect.succeed(result)
            : Effect.fail(new PatchError({ operation, directory, message: complaint(result, otherwise) })),
        ),
      )
    /** The directory as Git knows it in the worktree. */
    const scope = ({ worktree }: Repository) =>
      Effect.map(
        Effect.tryPromise({ try: () => realTarget(directory), catch: (cause) => failed(cause as Error) }),
        (real) => {
          const path = relative(worktree, real)
          return (process.platform === "win32" ? path.replaceAll("\\", "/") : path) || "."
        },
      )
    return { failed, run, scope }
  }

  /** Names have one character for each byte. */
  const namesIn = Effect.fnUntraced(function* ({ run }: ReturnType<typeof runner>, cwd: string, changes: ChangeSet) {
    const options = { cwd, stdin: changes }
    const listed = yield* run(["apply", "--numstat", "-z", "-"], options, "Failed to list the changes")
    // Before each name stand two counts.
    return [...new Set(items(listed.stdout, "latin1").map((item) => item.split("\t").slice(2).join("\t")))]
  })

  /**
   * What a patch lacks: who may read a file, and what the project's filters leave out of its content. Where the patch gave
   * a file another content than its origin has, the two versions are one change upon different states.
   */
  const complete = Effect.fnUntraced(function* (from: Repository, to: Repository, changes: ChangeSet) {
    const runs = runner("apply", to.worktree)
    const names = yield* namesIn(runs, to.worktree, changes)
    const origins = yield* WorkingFile.look(from.worktree, names)
    const applied = yield* WorkingFile.look(to.worktree, names)
    const files = names.filter((name) => origins.get(name)?.isFile() && applied.get(name)?.isFile())
    const lines = files.map((name) => `"${name.replace(/["\\]/g, "\\$&").replaceAll("\n", "\\n")}"\n`)
    const stdin = Buffer.from(lines.join(""), "latin1")
    const contents = (repository: Repository) =>
      Effect.map(
        runs.run(["hash-object", "--stdin-paths"], { repository, stdin }, "Failed to compare files"),
        (result) => result.stdout.toString().split("\n"),
      )
    const [before, after] = [yield* contents(from), yield* contents(to)]
    const copies = files.map((name, index) => ({
      name,
      mode: origins.get(name)!.mode & 0o777,
      isSame: before[index] === after[index],
    }))
    const copy = () => WorkingFile.copy(from.worktree, to.worktree, copies)
    yield* Effect.tryPromise({ try: copy, catch: (cause) => runs.failed(cause as Error) })
  })

  return {
    capture: Effect.fn("Git.change.capture")(function* ({ repository, path }) {
      const { failed, run, scope } = runner("capture", path)
      const place = yield* scope(repository)
      const own = ownFolders(repository.worktree).map((name) => {
        const line = Buffer.from(excludeLine(name), "latin1").toString()
        return `--exclude=${line.trimEnd()}`
      })
      const { stdout } = yield* run(
        ["ls-files", "--others", "--exclude-standard", ...own, "-z", "--", place],
        { repository },
        "Failed to list untracked changes",
      )
      // A repository inside this one is listed as a directory. It is no change, and discarding leaves it alone too.
      const untracked = items(stdout, "latin1").filter((name) => !name.endsWith("/"))
      // In a copy of the index the new files can be announced, so that one patch has everything.
      const index = join(yield* Effect.mapError(fs.makeTempDirectoryScoped({ prefix: "changes-" }), failed), "index")
      const original = join(repository.gitDirectory, "index")
      yield* copyIndex(fs, original, index).pipe(FSUtil.unlessMissing, Effect.mapError(failed))
      const options = { repository, env: { GIT_INDEX_FILE: index } }
      if (untracked.length > 0) {
        yield* run(
          ["add", "--intent-to-add", "--sparse", "--pathspec-from-file=-", "--pathspec-file-nul"],
          { ...options, stdin: toInput(untracked, "latin1") },
          "Failed to list untracked changes",
        )
      }
      const patch = yield* run(
        ["diff", "--binary", "--no-renames", "--ignore-submodules=all", "HEAD", "--", place],
        options,
        "Failed to capture tracked changes",
      )
      return ChangeSet.make(patch.stdout)
    }, Effect.scoped),

    apply: Effect.fn("Git.change.apply")(function* ({ repository, path, changes, origin }) {
      if (changes.length === 0) return
      // Anywhere below the top, Git would leave out what lies elsewhere and call that a success.
      const options = { cwd: repository.worktree, stdin: changes }
      yield* runner("apply", path).run(["apply", "-"], options, "Failed to apply changes")
      yield* complete(origin, repository, changes)
    }),

    discard: Effect.fn("Git.change.discard")(function* ({ repository, path, changes }) {
      if (changes.length === 0) return
      const runs = runner("reset", path)
      const { failed, run } = runs
      const restore = "Failed to restore tracked changes"
      const names = yield* namesIn(runs, repository.worktree, changes)
      const tracked = new Set(items((yield* run(["ls-files", "-z"], { repository }, restore)).stdout, "latin1"))
      const added = names.filter((name) => !tracked.has(name))
      // First, since a file may have taken the place of a folder, or the other way round.
      yield* Effect.tryPromise({
        try: () => WorkingFile.removeWithFolders(repository.worktree, added),
        catch: (cause) => failed(cause as Error),
      })
      // Git would clear the place of a file, and what is still there was not carried.
      const changed = yield* WorkingFile.unobstructed(
        repository.worktree,
        names.filter((name) => tracked.has(name)),
      )
      const stdin = toInput(changed, "latin1")
      if (stdin.length > 0)
        yield* run(["checkout-index", "--force", "-u", "-z", "--stdin"], { repository, stdin }, restore)
    }),
  }
}
