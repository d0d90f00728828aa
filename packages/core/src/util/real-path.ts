// Where a path really leads: links resolved, also for a file that does not exist yet.
import { lstat, readlink, realpath } from "node:fs/promises"
import { basename, dirname, join, resolve } from "node:path"
import { isMissing, unlessMissing } from "./missing.ts"
import { contains } from "./path.ts"

// As many links as the operating system follows before it calls them a loop.
const maximumLinks = 40

/**
 * The real path that opening `path` for writing would create or change. Unlike the platform's real path it also
 * answers for missing files and for links whose target is missing.
 */
export const realTarget = async (path: string, links = 0): Promise<string> => {
  const absolute = resolve(path)
  try {
    return await realpath(absolute)
  } catch (error) {
    if (!isMissing(error) || dirname(absolute) === absolute) throw error
  }
  const own = join(await realTarget(dirname(absolute), links), basename(absolute))
  const target = await readLink(own)
  if (target === undefined) return own
  if (links === maximumLinks) throw Object.assign(new Error(`Too many links: ${path}`), { code: "ELOOP" })
  return realTarget(resolve(dirname(own), target), links + 1)
}

/** For comparisons. What can't be followed can't be opened either, so its text will do. */
export const realOrGiven = (path: string) => realTarget(path).catch(() => resolve(path))

/** Everything below a folder, as permission patterns name it: tools go by where a file really lies. */
export const contentsOf = async (folder: string) =>
  [...new Set([folder, await realOrGiven(folder)])].map((each) => join(each, "*"))

const readLink = (path: string) =>
  unlessMissing(lstat(path).then((info) => (info.isSymbolicLink() ? readlink(path) : undefined)))

/** Whether a path lies in a folder once the links of both are resolved. */
export const reallyContains = async (folder: string, path: string) =>
  contains(await realTarget(folder), await realTarget(path))

/**
 * Whether a link takes a path of the project out of it, as one in a cloned repository may. A path that is not written
 * as the project's is the user's own. Outside version control the worktree is the root, and says nothing.
 */
export const leavesProject = async (path: string, { directory, worktree }: { directory: string; worktree: string }) => {
  const root = dirname(worktree) === worktree ? directory : worktree
  // A path that can't be followed is not known to stay inside.
  return contains(root, path) && !(await reallyContains(root, path).catch(() => false))
}
