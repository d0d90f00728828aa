// Compares files that Git doesn't track with nothing, all at once: a process for each takes long where there are thousands.
// The list of files lies in a repository of its own, so the project's is only read.
import type * as FSUtil from "@zodezidez/core/fs-util"
import { toInput } from "@zodezidez/core/git/runner"
import { Effect } from "effect"
import type { Interface, Patch } from "./index.ts"
import { type LineCount, parseLineCounts } from "./output.ts"

export interface Comparison {
  readonly counts: ReadonlyArray<LineCount>
  readonly patch: Patch
}

const noPatch: Patch = { text: "", truncated: false }

interface PatchCommand {
  readonly args: ReadonlyArray<string>
  readonly maxOutputBytes: number | undefined
}

export const make = (run: Interface["run"], fs: FSUtil.Interface) =>
  Effect.fnUntraced(
    function* (worktree: string, files: ReadonlyArray<string>, patch: PatchCommand | undefined) {
      const repository = yield* fs.makeTempDirectoryScoped({ prefix: "untracked-" })
      const options = { cwd: worktree, env: { GIT_DIR: repository, GIT_WORK_TREE: worktree } }
      yield* run(["init", "--quiet", "--template="], options)
      const add = ["add", "--intent-to-add", "--force", "--pathspec-from-file=-", "--pathspec-file-nul"]
      yield* run(add, { ...options, stdin: toInput(files) })
      const counted = run(["diff", "--numstat", "-z"], options)
      const compared = patch
        ? run(["diff", ...patch.args], { ...options, maxOutputBytes: patch.maxOutputBytes })
        : Effect.succeed(noPatch)
      const [{ text }, patches] = yield* Effect.all([counted, compared], { concurrency: 2 })
      return { counts: parseLineCounts(text), patch: patches } satisfies Comparison
    },
    Effect.scoped,
    Effect.orElseSucceed((): Comparison => ({ counts: [], patch: noPatch })),
  )
