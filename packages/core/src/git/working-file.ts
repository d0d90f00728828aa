// Looks at the files of a worktree as Git does: by names that need not be valid text, and never through links. Names have
// one character for each byte.
import type { Stats } from "node:fs"
import { chmod, lstat, rm, rmdir } from "node:fs/promises"
import { sep } from "node:path"
import { Effect } from "effect"
import * as ReplaceFiles from "../util/replace-files.ts"

const at = (worktree: string, name: string) => Buffer.concat([Buffer.from(worktree + sep), Buffer.from(name, "latin1")])
const look = (path: Buffer) => lstat(path).catch(() => undefined)

/** The sizes of files, in the order of their names: undefined for a directory and for what is not there. */
export const sizes = (worktree: string, names: ReadonlyArray<string>) => {
  const size = async (name: string) => {
    const file = await look(at(worktree, name))
    return file?.isDirectory() ? undefined : file?.size
  }
  return Effect.promise(() => Promise.all(names.map(size)))
}

/** Deletes files, and the folders that are empty then. */
export const removeWithFolders = async (worktree: string, names: ReadonlyArray<string>) => {
  for (const name of names) {
    await rm(at(worktree, name), { force: true })
    for (let end = name.lastIndexOf("/"); end > 0; end = name.lastIndexOf("/", end - 1)) {
      const isGone = await rmdir(at(worktree, name.slice(0, end))).then(
        () => true,
        () => false,
      )
      if (!isGone) break
    }
  }
}

/** For one round of changes to a worktree: it remembers which folders it has seen. */
const looker = (worktree: string) => {
  const folders = new Map<string, Promise<"folder" | "missing" | "blocked">>()
  const folder = (name: string): Promise<"folder" | "missing" | "blocked"> => {
    if (name === "") return Promise.resolve("folder")
    const known = folders.get(name)
    if (known) return known
    const found = folder(name.slice(0, Math.max(0, name.lastIndexOf("/")))).then(async (parent) => {
      if (parent !== "folder") return parent
      const info = await look(at(worktree, name))
      return info === undefined ? "missing" : info.isDirectory() ? "folder" : "blocked"
    })
    folders.set(name, found)
    return found
  }
  return (name: string) => folder(name.slice(0, Math.max(0, name.lastIndexOf("/"))))
}

/** Those files that can be written without removing a folder of their name, or a file in the place of their folder. */
export const unobstructed = (worktree: string, names: ReadonlyArray<string>) => {
  const parent = looker(worktree)
  const isFree = async (name: string) =>
    (await parent(name)) !== "blocked" && !(await look(at(worktree, name)))?.isDirectory()
  return Effect.promise(async () => {
    const free = await Promise.all(names.map(isFree))
    return names.filter((_, index) => free[index])
  })
}

/** A new version gets the mode that Git gave it, and who may read and write the file stays as it was. */
const copyAccess = async (old: Stats, version: Buffer) => {
  const [access, info] = [old.mode & 0o666, await lstat(version)]
  if (!info.isFile() || (info.mode & 0o666) === access) return
  await chmod(version, access | (info.mode & 0o111 ? (access & 0o444) >> 2 : 0))
}

/** What is to become of the files of a worktree. */
export interface Exchange {
  readonly removed: ReadonlyArray<string>
  /** They have new versions under the same names in the folder `versions`. */
  readonly written: ReadonlyArray<string>
  readonly versions: string
}

/** Makes all of the changes, or none and answers the files on which that failed. */
export const exchange = async (worktree: string, { removed, written, versions }: Exchange) => {
  const changes = ReplaceFiles.begin(worktree)
  const failed = new Set<string>()
  const attempt = (names: ReadonlyArray<string>, change: (name: string) => Promise<boolean>) =>
    Promise.all(names.map(async (name) => (await change(name).catch(() => false)) || failed.add(name)))

  // First, since a file may have to make room for a folder of its name, or the other way round.
  const parentBefore = looker(worktree)
  await attempt(removed, async (name) => {
    // What lies behind a link is another file, and a folder is none.
    if ((await parentBefore(name)) !== "folder") return true
    const info = await look(at(worktree, name))
    if (info && !info.isDirectory()) await changes.remove(at(worktree, name))
    return true
  })

  const parent = looker(worktree)
  await attempt(written, async (name) => {
    if ((await parent(name)) === "blocked") return false
    const [path, version] = [at(worktree, name), at(versions, name)]
    const info = await look(path)
    if (info?.isFile()) await copyAccess(info, version)
    else if (info?.isDirectory() ? !(await changes.removeEmpty(path)) : info && !info.isSymbolicLink()) return false
    await changes.put(version, path)
    return true
  })

  await (failed.size > 0 ? changes.undo() : changes.finish())
  return [...removed, ...written].filter((name) => failed.has(name))
}
