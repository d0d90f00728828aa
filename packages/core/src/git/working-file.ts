// Looks at the files of a worktree as Git does: by names that need not be valid text, and never through links.
import { lstat } from "node:fs/promises"
import { dirname, join, sep } from "node:path"
import { Effect } from "effect"
import { ancestors } from "../util/path.ts"

/**
 * The sizes of files, in the order of their paths: undefined for a directory and for what is not there. Paths have one
 * character for each byte.
 */
export const sizes = (worktree: string, paths: ReadonlyArray<string>) => {
  const root = Buffer.from(worktree + sep)
  const size = (path: string) =>
    lstat(Buffer.concat([root, Buffer.from(path, "latin1")])).then(
      (file) => (file.isDirectory() ? undefined : file.size),
      () => undefined,
    )
  return Effect.promise(() => Promise.all(paths.map(size)))
}

/** Whether only directories, and no links, lead from the worktree to a path. */
export const isReachable = (worktree: string, path: string) =>
  Effect.promise(async () => {
    for (const folder of ancestors(dirname(path), join(worktree))) {
      if (folder === join(worktree)) return true
      const info = await lstat(folder).catch(() => undefined)
      if (!info?.isDirectory()) return false
    }
    return false
  })
