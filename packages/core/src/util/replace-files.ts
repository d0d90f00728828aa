// Replaces and deletes files of the user's project, all of them or none. Each old file waits under another name until the
// caller is done, so that undoing it all needs no room on the disk.
import { randomUUID } from "node:crypto"
import { copyFile, lstat, mkdir, readdir, readlink, rename, rm, rmdir, symlink } from "node:fs/promises"
import { sep } from "node:path"
import { unlessMissing } from "./missing.ts"

const folderOf = (path: Buffer) => path.subarray(0, Math.max(path.lastIndexOf("/"), path.lastIndexOf(sep)))
const below = (folder: Buffer, name: string | Buffer) =>
  Buffer.concat([folder, Buffer.from(sep), typeof name === "string" ? Buffer.from(name) : name])
const temporaryIn = (folder: Buffer) => below(folder, `.${randomUUID()}`)

/** The new version may have been written on another disk. */
const bring = async (from: Buffer, to: Buffer) => {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error
    if ((await lstat(from)).isSymbolicLink()) await symlink(await readlink(from, "buffer"), to)
    else await copyFile(from, to)
  }
}

/**
 * For files below a folder. Their paths are bytes, since names need not be valid text. An operation that fails leaves the
 * rest to `undo`.
 */
export const begin = (root: string) => {
  const steps: Array<() => Promise<unknown>> = []
  const old: Array<Buffer> = []
  const folders = new Map<string, Promise<void>>()

  const remove = async (path: Buffer) => {
    const setAside = async (folder: Buffer) => {
      const place = temporaryIn(folder)
      await rename(path, place)
      return place
    }
    // Its own folder may have to go too, but another may be on another disk, or closed to the user.
    const place = await setAside(Buffer.from(root)).catch(() => setAside(folderOf(path)))
    old.push(place)
    steps.push(() => rename(place, path))
  }

  const makeFolder = (folder: Buffer): Promise<void> => {
    const key = folder.toString("latin1")
    const made = async () => {
      if (await unlessMissing(lstat(folder))) return
      await makeFolder(folderOf(folder))
      await mkdir(folder)
      steps.push(() => rmdir(folder))
    }
    const known = folders.get(key) ?? made()
    folders.set(key, known)
    return known
  }

  /** Removes a folder and tells whether that was possible: not when there is a file anywhere in it. */
  const removeEmpty = async (folder: Buffer): Promise<boolean> => {
    for (const entry of await readdir(folder, { encoding: "buffer", withFileTypes: true })) {
      if (!entry.isDirectory() || !(await removeEmpty(below(folder, entry.name)))) return false
    }
    await rmdir(folder)
    steps.push(() => mkdir(folder))
    return true
  }

  return {
    remove,
    removeEmpty,
    /** Moves a file into its place, over the one that is there. */
    put: async (version: Buffer, path: Buffer) => {
      await makeFolder(folderOf(path))
      const next = temporaryIn(folderOf(path))
      steps.push(() => rm(next, { force: true }))
      await bring(version, next)
      if (await unlessMissing(lstat(path))) await remove(path)
      await rename(next, path)
      steps.push(() => rm(path))
    },
    /** Does all that can be undone before it fails. */
    undo: async () => {
      const failures: Array<unknown> = []
      for (const step of steps.splice(0).reverse()) await step().catch((error) => failures.push(error))
      if (failures.length > 0) throw new AggregateError(failures, `Could not put files back: ${failures[0]}`)
    },
    /** Deletes the old files. One that resists loses nobody anything: it stays under the name that it has got. */
    finish: async () => {
      steps.length = 0
      await Promise.allSettled(old.splice(0).map((path) => rm(path)))
    },
  }
}

export type Replacement = ReturnType<typeof begin>
