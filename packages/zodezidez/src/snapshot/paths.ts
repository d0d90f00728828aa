// Turns the paths of an instance into those that Git knows, and patches into a plan of what to put back.
import { join, relative, sep } from "node:path"
import { type FilePlan, TreeID } from "@zodezidez/core/git"
import { contains } from "@zodezidez/core/util/path"
import type { RelativePath } from "@zodezidez/schema/base"
import { Schema } from "effect"

const isTree = Schema.is(TreeID)

// Where "/" separates, a backslash is part of a name.
const withSlashes = (path: string) => (sep === "/" ? path : path.split(sep).join("/"))

export const relativePath = (worktree: string, path: string) => withSlashes(relative(worktree, path)) as RelativePath

/** The part of a checkout that an instance works in. */
export const scopeOf = (worktree: string, directory: string) =>
  relativePath(worktree, directory) || ("." as RelativePath)

export const isInScope = (scope: RelativePath, path: RelativePath) => scope === "." || path.startsWith(`${scope}/`)

export const absolutePath = (worktree: string, path: RelativePath) => withSlashes(join(worktree, path))

/** Each file is taken from the first patch that names it. Sessions move between checkouts, so not every file is here. */
export const planRevert = (
  worktree: string,
  patches: ReadonlyArray<{ readonly hash: string; readonly files: ReadonlyArray<string> }>,
): FilePlan => {
  const plan = new Map<RelativePath, TreeID>()
  for (const { hash, files } of patches) {
    if (!isTree(hash)) continue
    for (const file of files) {
      const path = relativePath(worktree, file)
      if (path !== "" && contains(worktree, file) && !plan.has(path)) plan.set(path, hash)
    }
  }
  return plan
}
