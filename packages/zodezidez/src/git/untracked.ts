// Compares files that Git doesn't track with nothing, all at once: a process for each takes long where there are thousands.
// The list of files lies in a repository of its own, so the project's is only read.
import type * as FSUtil from "@zodezidez/core/fs-util"
import { toInput } from "@zodezidez/core/git/runner"
import { Effect } from "effect"
import type { Comparison, Interface, Patch } from "./contract.ts"
import { parseLineCounts } from "./output.ts"

/** Git knows these objects without having them. */
const emptyFile = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391"
const emptyTree = "4b825dc642cb6eb9a060e54bf8d69288fbee4904"

const noPatch: Patch = { text: "", truncated: false }

interface PatchCommand {
  readonly args: ReadonlyArray<string>
  readonly maxOutputBytes: number | undefined
}

export const make = (run: Interface["run"], fs: FSUtil.Interface) =>
  Effect.fnUntraced(
    function* (worktree: string, files: ReadonlyArray<string>, patch: PatchCommand | undefined) {
      const repository = yield* fs.makeTempDirectoryScoped({ prefix: "untracked-" })
      const env = { GIT_DIR: repository, GIT_WORK_TREE: worktree, GIT_DEFAULT_HASH: "sha1" }
      const options = { cwd: worktree, env }
      yield* run(["init", "--quiet", "--template="], options)
      // `git add` would look for each of the files among all the others.
      const listed = toInput(files.map((file) => `100644 ${emptyFile}\t${file}`))
      yield* run(["update-index", "-z", "--index-info"], { ...options, stdin: listed })
      const counted = run(["diff", "--numstat", "-z", emptyTree], options)
      const compared = patch
        ? run(["diff", ...patch.args, emptyTree], { ...options, maxOutputBytes: patch.maxOutputBytes })
        : Effect.succeed(noPatch)
      const [{ text }, patches] = yield* Effect.all([counted, compared], { concurrency: 2 })
      return { counts: parseLineCounts(text), patch: patches } satisfies Comparison
    },
    Effect.scoped,
    Effect.orElseSucceed((): Comparison => ({ counts: [], patch: noPatch })),
  )
