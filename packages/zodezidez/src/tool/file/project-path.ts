// How tools read the paths that the model gives, and name files to the user.
import { relative, resolve, sep } from "node:path"
import { normalizePath, windowsPath } from "@zodezidez/core/util/path"
import type { InstanceContext } from "../../effect/instance-context.ts"

/** What is not absolute counts from the instance's directory. */
export const absolutePath = ({ directory }: Pick<InstanceContext, "directory">, path: string) =>
  normalizePath(resolve(directory, windowsPath(path)))

/** The path inside the worktree: what permission rules are about. */
export const worktreePath = ({ worktree }: Pick<InstanceContext, "worktree">, path: string) =>
  relative(worktree, path).split(sep).join("/")
