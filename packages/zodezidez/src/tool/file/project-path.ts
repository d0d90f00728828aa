// How tools read the paths that the model gives, and name files to the user.
import { basename, dirname, join, relative, resolve, sep } from "node:path"
import { normalizePath, windowsPath } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import type { InstanceContext } from "../../effect/instance-context.ts"

/** What is not absolute counts from the instance's directory. */
export const absolutePath = ({ directory }: Pick<InstanceContext, "directory">, path: string) =>
  normalizePath(resolve(directory, windowsPath(path)))

/** The path inside the worktree: what the user is shown. */
export const worktreePath = ({ worktree }: Pick<InstanceContext, "worktree">, path: string) =>
  relative(worktree, path).split(sep).join("/")

/**
 * What permission rules are asked about: the path inside the worktree and, where a link leads elsewhere, that of the real
 * file too. To delete a link is to remove the link itself.
 */
export const rulePaths = async (
  { worktree }: Pick<InstanceContext, "worktree">,
  path: string,
  purpose: "use" | "delete" = "use",
) => {
  const real =
    purpose === "use" ? realOrGiven(path) : realOrGiven(dirname(path)).then((folder) => join(folder, basename(path)))
  const own = worktreePath({ worktree: await realOrGiven(worktree) }, await real)
  return [...new Set([worktreePath({ worktree }, path), own])]
}
