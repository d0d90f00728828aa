// Replaces and deletes files of the user's project, all of them or none. Each old file is kept under another name until the
// caller is done, so that undoing it all needs no room on the disk. This process may be killed at any moment, so a file that
// is replaced is never missing where the disk has hard links.
import { randomUUID } from "node:crypto"
import { chmod, copyFile, link, lstat, mkdir, readdir, readlink, rename, rm, rmdir, symlink } from "node:fs/promises"
import { basename, dirname, join, sep } from "node:path"
import { unlessMissing } from "./missing.ts"

const folderOf = (path: Buffer) => path.subarray(0, Math.max(path.lastIndexOf("/"), path.lastIndexOf(sep)))
const below = (folder: Buffer, name: string | Buffer) =>
  Buffer.concat([folder, Buffer.from(sep), typeof name === "string" ? Buffer.from(name) : name])

/** Whoever finds it, since this process was killed, must see what it is. Very long names have no room for more. */
const temporaryIn = (folder: Buffer, path: Buffer, kind: "old" | "new") => {
  const name = path.subarray(folderOf(path).length + 1)
  return below(
    folder,
    Buffer.concat([name.subarray(0, name.length > 200 ? 0 : undefined), Buffer.from(`.${randomUUID()}.${kind}`)]),
  )
}

const copy = async (from: Buffer, to: Buffer) => {
  if ((await lstat(from)).isSymbolicLink()) await symlink(await readlink(from, "buffer"), to)
  else await copyFile(from, to)
}

/**
 * For files below a folder. Their paths are bytes, since names need not be valid text. An operation that fails leaves the
 * rest to `undo`. `modeOf` says who may use a folder that has to be made.
 */
export const begin = (root: string, modeOf: (folder: Buffer) => number | undefined = () => undefined) => {
  const steps: Array<() => Promise<unknown>> = []
  const old: Array<Buffer> = []
  const folders = new Map<string, Promise<void>>()

  const keep = async (path: Buffer, move: (path: Buffer, place: Buffer) => Promise<void>) => {
    const moveInto = async (folder: Buffer) => {
      const place = temporaryIn(folder, path, "old")
      await move(path, place)
      return place
    }
    // Its own folder may have to go too, but another may be on another disk, or closed to the user.
    const place = await moveInto(Buffer.from(root)).catch(() => moveInto(folderOf(path)))
    old.push(place)
    steps.push(async () => {
      await rename(place, path)
      // Two names of one file both stay.
      await rm(place, { force: true })
    })
  }

  const makeFolder = (folder: Buffer): Promise<void> => {
    const key = folder.toString("latin1")
    const made = async () => {
      if (await unlessMissing(lstat(folder))) return
      await makeFolder(folderOf(folder))
      const mode = modeOf(folder)
      await mkdir(folder, { mode })
      steps.push(() => rmdir(folder))
      // The process may make folders for fewer people than that, but files still have to go into this one.
      if (mode !== undefined) await chmod(folder, mode | 0o700)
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
    const { mode } = await lstat(folder)
    await rmdir(folder)
    steps.push(() => mkdir(folder, { mode }))
    return true
  }

  return {
    remove: (path: Buffer) => keep(path, rename),
    removeEmpty,
    /** Moves a file into its place, over the one that is there. */
    put: async (version: Buffer, path: Buffer) => {
      await makeFolder(folderOf(path))
      const found = await unlessMissing(lstat(path))
      if (!found) steps.push(() => rm(path, { force: true }))
      // Some systems would link to what a symbolic link leads to.
      else if (found.isFile()) await keep(path, link).catch(() => keep(path, rename))
      else await keep(path, rename)
      try {
        await rename(version, path)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error
        const next = temporaryIn(folderOf(path), path, "new")
        steps.push(() => rm(next, { force: true }))
        await copy(version, next)
        await rename(next, path)
      }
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

const leftover = /\.[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.(?:old|new)$/

/** Deletes what an earlier process has left as it was killed while it replaced files below a folder. */
export const sweep = async (root: string, paths: ReadonlyArray<string>) => {
  const names = new Set(["", ...paths.map((path) => basename(path))])
  for (const folder of new Set([root, ...paths.map(dirname)])) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!leftover.test(name) || !names.has(name.replace(leftover, ""))) continue
      const info = await unlessMissing(lstat(join(folder, name)))
      if (info && info.ctimeMs < performance.timeOrigin) await rm(join(folder, name), { force: true })
    }
  }
}
