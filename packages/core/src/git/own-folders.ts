// The folders in which this system keeps data of its own, the recorded states among them. A worktree may contain them, as a
// home folder does that is a repository, but they are never part of the project.
import { relative, sep } from "node:path"
import { Flag } from "../flag/flag.ts"
import * as Global from "../global.ts"
import { contains, resolve } from "../util/path.ts"

/** Those below a worktree, as Git names folders: one character for each byte, and a "/" at the end. */
export const ownFolders = (worktree: string): ReadonlyArray<string> => {
  const { data, state, cache, tmp } = Global.Path
  const profile = Flag.ZODEZIDEZ_PROFILE_FOLDER
  const folders = [data, state, cache, tmp, ...(profile ? [profile] : [])]
  const top = resolve(worktree)
  return folders
    .map((folder) => resolve(folder))
    .filter((folder) => folder !== top && contains(top, folder))
    .map((folder) => `${Buffer.from(relative(top, folder).split(sep).join("/")).toString("latin1")}/`)
}

export const isBelow = (folders: ReadonlyArray<string>, name: string) => folders.some((it) => name.startsWith(it))

/**
 * Whether a folder is the user's home, or has it inside. Its files are more than can be recorded between two steps, and
 * few of them belong to what the chat is about.
 */
export const holdsHome = (directory: string) => contains(resolve(directory), resolve(Global.Path.home))
