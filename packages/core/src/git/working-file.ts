// Looks at the files of a worktree as Git does: by names that need not be valid text, and never through links. Names have
// one character for each byte.
import { lstat as lookUp, type Stats } from "node:fs"
import { chmod, lstat, readFile, rm, rmdir, writeFile } from "node:fs/promises"
import { sep } from "node:path"
import { Effect } from "effect"
import * as ReplaceFiles from "../util/replace-files.ts"

const at = (worktree: string, name: string) => Buffer.concat([Buffer.from(worktree + sep), Buffer.from(name, "latin1")])
/** Thousands of files are looked at after a large change, for which this form takes half the time of the other. */
const lookAt = (path: Buffer) =>
  new Promise<Stats | undefined>((resolve) => lookUp(path, (error, info) => resolve(error ? undefined : info)))

/** Works on some of the files at once: thousands would hold up everything else in this process. */
const onEach = async <A>(names: ReadonlyArray<string>, work: (name: string) => Promise<A>) => {
  const results: Array<A> = []
  for (let start = 0; start < names.length; start += 200) {
    results.push(...(await Promise.all(names.slice(start, start + 200).map(work))))
  }
  return results
}

/** Files and folders by their names. */
export type Found = ReadonlyMap<string, Stats>

export const look = (worktree: string, names: ReadonlyArray<string>): Effect.Effect<Found> =>
  Effect.promise(async () => {
    const found = await onEach(names, (name) => lookAt(at(worktree, name)))
    return new Map(names.flatMap((name, index) => (found[index] ? [[name, found[index]] as const] : [])))
  })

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

/** Gives files the modes of those in another worktree, and the same ones their content, byte for byte. */
export const copy = async (
  from: string,
  to: string,
  files: ReadonlyArray<{ readonly name: string; readonly mode: number; readonly isSame: boolean }>,
) => {
  for (const { name, mode, isSame } of files) {
    // Nobody may read the content before the mode is right.
    await chmod(at(to, name), mode | 0o200)
    if (isSame) await writeFile(at(to, name), await readFile(at(from, name)))
    await chmod(at(to, name), mode)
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
      const info = await lookAt(at(worktree, name))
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
    (await parent(name)) !== "blocked" && !(await lookAt(at(worktree, name)))?.isDirectory()
  return Effect.promise(async () => {
    const free = await onEach(names, isFree)
    return names.filter((_, index) => free[index])
  })
}

/** A new version gets its own mode, but lets nobody in whom the file in its place keeps out. */
const giveAccess = async (version: Buffer, mode: number, old: Stats | undefined) => {
  const info = await lstat(version)
  if (!info.isFile()) return
  const allowed = old?.isFile() ? (old.mode & 0o666) | ((old.mode & 0o444) >> 2) : 0o777
  if ((info.mode & 0o777) !== (mode & allowed)) await chmod(version, mode & allowed)
}

/** What is to become of the files of a worktree. */
export interface Exchange {
  readonly removed: ReadonlyArray<string>
  /** They have new versions under the same names in the folder `versions`. */
  readonly written: ReadonlyArray<string>
  readonly versions: string
  /** The mode of a new version, or of a folder that has to be made for one, whose name ends with "/". */
  readonly modeOf: (name: string) => number
}

/** Makes all of the changes, or none and answers the files on which that failed. */
export const exchange = async (worktree: string, { removed, written, versions, modeOf }: Exchange) => {
  const changes = ReplaceFiles.begin(worktree, (folder) =>
    modeOf(`${folder.subarray(at(worktree, "").length).toString("latin1")}/`),
  )
  const failed = new Set<string>()
  const attempt = (names: ReadonlyArray<string>, change: (name: string) => Promise<boolean>) =>
    onEach(names, async (name) => (await change(name).catch(() => false)) || failed.add(name))

  // First, since a file may have to make room for a folder of its name, or the other way round.
  const parentBefore = looker(worktree)
  await attempt(removed, async (name) => {
    // What lies behind a link is another file, and a folder is none.
    if ((await parentBefore(name)) !== "folder") return true
    const info = await lookAt(at(worktree, name))
    if (info && !info.isDirectory()) await changes.remove(at(worktree, name))
    return true
  })

  const parent = looker(worktree)
  await attempt(written, async (name) => {
    if ((await parent(name)) === "blocked") return false
    const [path, version] = [at(worktree, name), at(versions, name)]
    const info = await lookAt(path)
    if (info?.isDirectory() ? !(await changes.removeEmpty(path)) : info && !info.isFile() && !info.isSymbolicLink())
      return false
    await giveAccess(version, modeOf(name), info)
    await changes.put(version, path)
    return true
  })

  await (failed.size > 0 ? changes.undo() : changes.finish())
  return [...removed, ...written].filter((name) => failed.has(name))
}
