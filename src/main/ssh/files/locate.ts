// From a path that the page has sent to a place in the remote project. Links on the way are resolved and must stay in
// the project; a link at the end is never followed.
import { posix } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import type { Stats } from "ssh2"
import { isSafeEntryName, type Sftp, unlessRefused } from "../connection/sftp.ts"

export interface RemoteProject {
  readonly sftp: Sftp
  readonly directory: string
}

export interface Place {
  /** Absolute, with no link above its last segment. */
  readonly real: string
  readonly stats: Stats
}

/** With "/" between its segments and none around them; empty for the project itself, nothing when it is refused. */
export function relativePath(path: string): string | undefined {
  const relative = path.replaceAll("\\", "/").replace(/^\/+|\/+$/g, "")
  return relative === "" || relative.split("/").every(isSafeEntryName) ? relative : undefined
}

export const childPath = (parent: string, name: string) => (parent ? `${parent}/${name}` : name)

export const parentPath = (relative: string) => relative.split("/").slice(0, -1).join("/")

export const entryAt = (sftp: Sftp, path: string) => unlessRefused(sftp.lstat(path))

export async function locate({ sftp, directory }: RemoteProject, path: string): Promise<Place | undefined> {
  const relative = relativePath(path)
  if (relative === undefined) return undefined
  const realPath = (inner: string) => unlessRefused(sftp.realpath(posix.join(directory, inner)))
  const [root, parent] = await Promise.all([realPath(""), realPath(parentPath(relative))])
  if (!root || !parent || !contains(root, parent, "linux")) return undefined
  const real = posix.join(parent, posix.basename(relative))
  const stats = await entryAt(sftp, real)
  return stats && { real, stats }
}

const locateIf = (fits: (stats: Stats) => boolean) => async (project: RemoteProject, path: string) => {
  const place = await locate(project, path)
  return place && fits(place.stats) ? place : undefined
}

export const remoteEntry = locateIf((stats) => !stats.isSymbolicLink())
export const remoteFile = locateIf((stats) => stats.isFile())
export const remoteDirectory = locateIf((stats) => stats.isDirectory())
