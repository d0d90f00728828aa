// Tools may work freely inside the project. For anything outside they ask first, for the folder that it really lies in:
// a link inside the project may lead out of it.
import { dirname } from "node:path"
import { isHarmlessDevice } from "@zodezidez/core/util/devices"
import { contains, normalizePath } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import type { ToolContext } from "../tool.ts"

export interface Options {
  readonly bypass?: boolean | undefined
  /** What the path is, or is going to be: for a file its folder is asked for. */
  readonly kind?: "file" | "directory" | undefined
  /** Nothing is changed there. */
  readonly reads?: boolean | undefined
}

/** The folders that are the project's own, links resolved. */
export const ownFolders = ({ directory, worktree }: Pick<InstanceContext, "directory" | "worktree">) =>
  // Outside version control the worktree is the root, which says nothing about the project.
  Promise.all([directory, ...(worktree === "/" ? [] : [worktree])].map(realOrGiven))

/** The folder to ask for when a real path lies outside the project's own folders, or undefined. */
export const outsideFolder = (path: string, own: ReadonlyArray<string>, kind: Options["kind"] = "file") =>
  own.some((folder) => contains(folder, path)) ? undefined : kind === "directory" ? path : dirname(path)

/** The pattern for everything below a folder, with the separators that permission rules use. */
export const below = (directory: string) => `${directory.replaceAll("\\", "/").replace(/\/$/, "")}/*`

/** Asks for the folder of a path outside the project. True when it had to ask; a refusal fails the tool. */
export const assertExternalDirectory = Effect.fnUntraced(function* (
  context: Pick<ToolContext, "ask">,
  path: string | undefined,
  { bypass, kind, reads = false }: Options = {},
) {
  if (!path || bypass || (reads && isHarmlessDevice(path))) return false
  const instance = yield* InstanceState.context
  const real = yield* Effect.promise(() => realOrGiven(normalizePath(path)))
  const parentDir = outsideFolder(real, yield* Effect.promise(() => ownFolders(instance)), kind)
  if (parentDir === undefined) return false
  const patterns = [below(parentDir)]
  yield* context.ask({
    permission: "external_directory",
    patterns,
    always: patterns,
    metadata: { filepath: path, parentDir },
    ...(reads && { reads: patterns }),
  })
  return true
})
