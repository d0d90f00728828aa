// The project directory that a piece of work belongs to, as the instance store opened it.
import { contains } from "@zodezidez/core/util/path"
import type * as Project from "@zodezidez/schema/project"
import * as LocalContext from "../util/local-context.ts"

export interface InstanceContext {
  readonly directory: string
  /** The root of the directory's repository; "/" when it is not under version control. */
  readonly worktree: string
  readonly project: Project.Info
}

/** The folder that the project's own paths begin at: its repository's, or else the opened one. */
export const projectFolder = ({ directory, worktree }: Pick<InstanceContext, "directory" | "worktree">) =>
  worktree === "/" ? directory : worktree

/** Whether a path lies inside the instance's directory or its repository, judged by the texts alone. */
export const containsPath = (path: string, instance: InstanceContext) =>
  contains(instance.directory, path) || (instance.worktree !== "/" && contains(instance.worktree, path))

/** The instance for ordinary asynchronous code, which runs outside the services' tasks. */
export const context = LocalContext.create<InstanceContext>("instance")
