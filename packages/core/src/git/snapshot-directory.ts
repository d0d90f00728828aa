// Where the snapshot repository of a checkout lies, for all who record snapshots of it.
import { join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import * as Hash from "../util/hash.ts"

/** Whether Git takes a folder for a repository. One whose making was interrupted is none. */
export const isUsable = (fs: FSUtil.Interface, directory: string) =>
  Effect.gen(function* () {
    const head = yield* Effect.orElseSucceed(fs.readFileString(join(directory, "HEAD")), () => "")
    if (!/^(ref: refs\/|[0-9a-f]{40})/.test(head)) return false
    return (yield* fs.isDir(join(directory, "objects"))) && (yield* fs.isDir(join(directory, "refs")))
  })

/**
 * The folder for a checkout. A project's identity changes with its first commit and with its remote, and what was recorded
 * under an earlier one is still needed.
 */
export const locate = Effect.fnUntraced(function* (
  fs: FSUtil.Interface,
  { data, project, worktree }: { readonly data: string; readonly project: ProjectID; readonly worktree: string },
) {
  const root = join(data, "snapshot")
  const checkout = Hash.fast(worktree)
  const others = Effect.orElseSucceed(fs.readDirectory(root), () => [])
  for (const folder of [project, ...(yield* others)]) {
    const directory = AbsolutePath.make(join(root, folder, checkout))
    if (yield* isUsable(fs, directory)) return { directory, exists: true }
  }
  return { directory: AbsolutePath.make(join(root, project, checkout)), exists: false }
})
