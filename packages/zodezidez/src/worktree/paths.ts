// Where worktrees lie, and the one form in which their paths are compared.
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { contains } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"

/** The folder of the worktrees that this server makes for a project. */
export const rootOf = (projectID: string) => join(Global.Path.data, "worktree", projectID)

export const real = (path: string) => Effect.promise(() => realOrGiven(path))

export const canonical = (path: string) =>
  Effect.map(real(path), (found) => (process.platform === "win32" ? found.toLowerCase() : found))

/** Both in canonical form. */
export const isStrictlyInside = (folder: string, path: string) => path !== folder && contains(folder, path)
