// Makes, renames, moves and deletes the entries of a remote project. Nothing here replaces an entry that exists.
import { posix } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import type { Stats } from "ssh2"
import type { FileMoveResult, FileOperationResult } from "../../../bridge/records/files.ts"
import { NAME_TAKEN } from "../../project-files/rules.ts"
import { unavailable } from "../../util/unavailable.ts"
import { isDone, isSafeEntryName, type Sftp } from "../connection/sftp.ts"
import {
  childPath,
  entryAt,
  locate,
  parentPath,
  type RemoteProject,
  relativePath,
  remoteDirectory,
  remoteEntry,
} from "./locate.ts"

const NOT_FOUND = "Элемент не найден"
const NOT_MOVED = "Не удалось переместить выбранные элементы"
const NOT_RENAMED = "Не удалось переименовать элемент"

const ready = (path: string): FileOperationResult => ({ status: "ready", path })

/**
 * Gives both forms of the new entry's address: `real`, the path on the host that SFTP is given,
 * and `path`, relative to the project, which goes back to the caller. A refusal has a `status` and
 * a place has none, so callers tell them apart by `"status" in place`. The name is checked before
 * the host is asked.
 */
async function placeForNew(project: RemoteProject, parent: string, name: string, badName: string) {
  const relative = relativePath(parent)
  if (relative === undefined || !isSafeEntryName(name)) return unavailable(badName)
  const folder = await remoteDirectory(project, relative)
  if (!folder) return unavailable("Папка не найдена")
  return { real: posix.join(folder.real, name), path: childPath(relative, name) }
}

export async function createRemoteDirectory(project: RemoteProject, parent: string, name: string) {
  const place = await placeForNew(project, parent, name, "Укажите корректное имя папки")
  if ("status" in place) return place
  // Looked up first only for a clearer reason. An entry that appears after the look-up still makes
  // the mkdir fail, so it is not replaced.
  if (await entryAt(project.sftp, place.real)) return unavailable(NAME_TAKEN)
  return (await isDone(project.sftp.mkdir(place.real))) ? ready(place.path) : unavailable("Не удалось создать папку")
}

export async function createRemoteFile(project: RemoteProject, parent: string, name: string) {
  const place = await placeForNew(project, parent, name, "Укажите корректное имя файла")
  if ("status" in place) return place
  // Needs no look-up: the creation itself is refused when the name exists, so nothing can slip in
  // between the two.
  return (await isDone(project.sftp.create(place.real, Buffer.alloc(0)))) ? ready(place.path) : unavailable(NAME_TAKEN)
}

export async function renameRemoteFile(project: RemoteProject, path: string, name: string) {
  const relative = relativePath(path)
  if (relative === undefined || !isSafeEntryName(name)) return unavailable("Укажите корректное имя")
  // An empty relative path is the project's own folder, which must keep its name.
  if (relative === "") return unavailable(NOT_RENAMED)
  const source = await remoteEntry(project, relative)
  if (!source) return unavailable(NOT_FOUND)
  // Built from the entry's real folder, so a rename cannot move it elsewhere. The answer is built
  // from the relative path: `d/e` renamed to `f` answers `d/f`.
  const target = posix.join(posix.dirname(source.real), name)
  if (await entryAt(project.sftp, target)) return unavailable(NAME_TAKEN)
  const isRenamed = await isDone(project.sftp.rename(source.real, target))
  return isRenamed ? ready(childPath(parentPath(relative), name)) : unavailable(NOT_RENAMED)
}

/** Renames that have succeeded stay when another fails. */
export async function moveRemoteFiles(
  project: RemoteProject,
  paths: readonly string[],
  targetPath: string,
): Promise<FileMoveResult> {
  const { sftp } = project
  const folder = await remoteDirectory(project, targetPath)
  if (!folder) return unavailable("Папка назначения не найдена")
  const moves = await Promise.all(
    paths.map(async (source) => {
      // A source outside the project, or the project's folder itself, gets an empty name here and
      // is refused below.
      const name = posix.basename(relativePath(source) ?? "")
      return { source, name, from: (await remoteEntry(project, source))?.real, to: posix.join(folder.real, name) }
    }),
  )
  // A folder cannot go into itself: `a` moved to `a/b` would become `a/b/a`, which lies within
  // `a`.
  const isUnusable = moves.some(({ name, from, to }) => !name || (from && contains(from, to, "linux")))
  // Two sources of one name would meet at one target: `c` and `a/b/c` moved to `d` both become
  // `d/c`. The set then holds one name for two moves.
  if (isUnusable || new Set(moves.map(({ name }) => name)).size < moves.length) return unavailable(NOT_MOVED)
  // The checks of all the moves end before the first rename, so a selection that fails them leaves
  // the project as it was.
  const taken = await Promise.all(moves.map(({ to }) => entryAt(sftp, to)))
  if (taken.some(Boolean) || moves.some(({ from }) => !from)) return unavailable(NAME_TAKEN)

  // The default for `from` only satisfies the type: a move without it has been refused above.
  const outcomes = await Promise.all(moves.map(({ from = "", to }) => isDone(sftp.rename(from, to))))
  if (outcomes.includes(false)) return unavailable(NOT_MOVED)
  const parent = relativePath(targetPath) ?? ""
  return { status: "ready", moves: moves.map(({ source, name }) => ({ source, target: childPath(parent, name) })) }
}

/**
 * Deletes depth first, because rmdir takes only an empty folder. The listing brings the attributes
 * of each child, which saves a look-up per entry.
 */
async function sftpRemove(sftp: Sftp, path: string, stats: Stats): Promise<void> {
  if (!stats.isDirectory()) return sftp.unlink(path)
  // Names come from the host and are joined to a path that is then deleted, so those that fail the
  // check are left alone.
  const entries = (await sftp.readdir(path)).filter(({ filename }) => isSafeEntryName(filename))
  await Promise.all(entries.map(({ filename, attrs }) => sftpRemove(sftp, posix.join(path, filename), attrs)))
  await sftp.rmdir(path)
}

/** For good. A link is removed itself; what it leads to stays. */
export async function deleteRemoteFile(project: RemoteProject, path: string) {
  // The path is empty for the project's folder and undefined outside the project. Both end as not
  // found, so the project itself cannot be deleted here.
  const place = relativePath(path) ? await locate(project, path) : undefined
  if (!place) return unavailable(NOT_FOUND)
  const isRemoved = await isDone(sftpRemove(project.sftp, place.real, place.stats))
  return isRemoved ? ready(path) : unavailable("Не удалось удалить элемент")
}
