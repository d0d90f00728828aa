// Looks at the files of a worktree as Git does: by names that need not be valid text, and never through links. Names have
// one character for each byte.
import { chmod, lstat, readdir, rmdir, unlink } from "node:fs/promises"
import { sep } from "node:path"
import { Effect } from "effect"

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

/** Removes a folder when there is no file anywhere in it. */
const removeEmpty = async (folder: Buffer): Promise<boolean> => {
  for (const entry of await readdir(folder, { encoding: "buffer", withFileTypes: true })) {
    const path = Buffer.concat([folder, Buffer.from(sep), entry.name])
    if (!entry.isDirectory() || !(await removeEmpty(path))) return false
  }
  return rmdir(folder).then(
    () => true,
    () => false,
  )
}

/** For one round of changes to a worktree: it remembers which folders it has seen. */
export const open = (worktree: string) => {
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
  const parent = (name: string) => folder(name.slice(0, Math.max(0, name.lastIndexOf("/"))))

  return {
    /** Whether the file is gone, or was not there. What lies behind a link is another file, and a folder is none. */
    remove: async (name: string) => {
      if ((await parent(name)) !== "folder") return true
      const path = at(worktree, name)
      const info = await look(path)
      if (!info || info.isDirectory()) return true
      return unlink(path).then(
        () => true,
        () => false,
      )
    },

    /** Whether the file can be written and nothing but its own last version is lost by it. */
    makeRoom: async (name: string) => {
      const above = await parent(name)
      if (above !== "folder") return above === "missing"
      const path = at(worktree, name)
      const info = await look(path)
      if (!info || info.isFile() || info.isSymbolicLink()) return true
      return info.isDirectory() && (await removeEmpty(path).catch(() => false))
    },

    /** Who may read and write the file, for `setAccess` after Git has replaced it. */
    access: async (name: string) => {
      const info = await look(at(worktree, name))
      return info?.isFile() ? info.mode & 0o666 : undefined
    },

    setAccess: async (name: string, access: number) => {
      const path = at(worktree, name)
      const info = await look(path)
      if (!info?.isFile() || (info.mode & 0o666) === access) return
      const execute = info.mode & 0o111 ? (access & 0o444) >> 2 : 0
      await chmod(path, access | execute).catch(() => {})
    },
  }
}
