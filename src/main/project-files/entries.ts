// Makes, renames and deletes the entries of a local project. Nothing here replaces an entry that exists.
import { mkdir, rename, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import type { FileImportResult, FileOperationResult } from "../../bridge/records/files.ts"
import { unavailable } from "../util/unavailable.ts"
import type { InputFile } from "./contract.ts"
import { createExclusively, entryOf, isTaken, succeeds } from "./disk.ts"
import { answerPath, isPlace, locate, locateFolder, ownPath, type Place, projectRoot } from "./locate.ts"
import { isFileName, MAX_FILE_SIZE, NAME_TAKEN, storeEach } from "./rules.ts"

const NOT_FOUND = "Элемент не найден"
const OUTSIDE = "Элемент находится вне проекта"

/**
 * The answer is relative to the root with forward slashes: "/p/d/e" under "/p" becomes "d/e".
 */
const ready = (root: string, path: string): FileOperationResult => ({ status: "ready", path: answerPath(root, path) })

/**
 * The stats are those of a link's target, so a link to a folder passes, while a socket or a pipe
 * does not.
 */
const isFileOrFolder = ({ stats }: Place) => stats.isFile() || stats.isDirectory()

/** Dropped files land in the project's own folder. */
export async function importProjectFiles(directory: string, files: readonly InputFile[]): Promise<FileImportResult> {
  const root = await projectRoot(directory)
  // An undefined result puts the name among the skipped, so one bad file does not stop the others.
  // Without a root, every file is skipped.
  return storeEach(files, async ({ name, bytes }) => {
    if (!root || !isFileName(name) || bytes.length > MAX_FILE_SIZE) return undefined
    return (await createExclusively(join(root, name), bytes)) ? name : undefined
  })
}

/**
 * Gives either a place or a finished refusal; callers tell them apart by the "status" key. The
 * path is built on the parent's real folder, so creating "x" in a link "alias" to "src" answers
 * "src/x".
 */
async function placeForNew(directory: string, parentPath: string, name: string, badName: string) {
  const root = await projectRoot(directory)
  if (!root) return unavailable("Проект не найден")
  if (!isFileName(name)) return unavailable(badName)
  const parent = await locateFolder(root, parentPath)
  return parent ? { root, path: join(parent.real, name) } : unavailable("Папка не найдена")
}

export async function createProjectDirectory(directory: string, parentPath: string, name: string) {
  const place = await placeForNew(directory, parentPath, name, "Укажите корректное имя папки")
  if ("status" in place) return place
  // This check only gives the clearer message. A name taken after it still makes the non-recursive
  // mkdir fail, so nothing is replaced.
  if (await isTaken(place.path)) return unavailable(NAME_TAKEN)
  return (await succeeds(mkdir(place.path))) ? ready(place.root, place.path) : unavailable("Не удалось создать папку")
}

export async function createProjectFile(directory: string, parentPath: string, name: string) {
  const place = await placeForNew(directory, parentPath, name, "Укажите корректное имя файла")
  if ("status" in place) return place
  // No check beforehand is needed, because the exclusive open itself refuses an existing name.
  return (await createExclusively(place.path, "")) ? ready(place.root, place.path) : unavailable(NAME_TAKEN)
}

/** A link is renamed itself; what it leads to keeps its name. */
export async function renameProjectFile(directory: string, path: string, name: string): Promise<FileOperationResult> {
  const place = await locate(await projectRoot(directory), path)
  if (!isPlace(place)) return unavailable(place === "outside" ? OUTSIDE : NOT_FOUND)
  // Compares the path as asked for, not where it leads, so a link inside the project that points
  // to its root can still be renamed.
  if (place.joined === place.root) return unavailable("Нельзя переименовать корневую папку проекта")
  // An entry in an outside folder is refused here even if it is a link leading back into the
  // project, which locate alone would accept.
  const source = await ownPath(place)
  if (!source) return unavailable(OUTSIDE)
  if (!isFileName(name)) return unavailable("Укажите корректное имя")
  if (!isFileOrFolder(place)) return unavailable(NOT_FOUND)

  const target = join(dirname(source), name)
  // Must precede the check for a taken name, which would find the entry itself and refuse an
  // unchanged name.
  if (target === source) return ready(place.root, source)
  // A plain rename can silently overwrite an existing file, so the target is looked up first. A
  // broken link counts as taken too.
  if (await isTaken(target)) return unavailable(NAME_TAKEN)
  if (!(await succeeds(rename(source, target)))) return unavailable("Не удалось переименовать элемент")
  return ready(place.root, target)
}

/** For good. A link is removed itself; what it leads to stays. */
export async function deleteProjectFile(directory: string, path: string): Promise<FileOperationResult> {
  const root = await projectRoot(directory)
  if (!root) return unavailable(NOT_FOUND)
  const place = await locate(root, path)
  if (!isPlace(place)) return unavailable(OUTSIDE)
  // Stops an empty path or "." from removing the whole project, since both resolve to the root.
  if (place.joined === root) return unavailable("Нельзя удалить корневую папку проекта")
  const entry = await ownPath(place)
  if (!entry) return unavailable(OUTSIDE)
  // A link to something that is neither file nor folder may still go, because only the link is
  // removed. The entry is looked at again without following it, as the stats in place describe the
  // target.
  if (!isFileOrFolder(place) && !(await entryOf(entry))?.isSymbolicLink()) return unavailable(NOT_FOUND)

  // Recursive removal is needed for folders with content and does not follow links within them.
  // Without the force option, an entry that has vanished meanwhile counts as a failure.
  const isRemoved = await succeeds(rm(entry, { recursive: true }))
  // Answers with the path as asked for, whereas a rename answers with the real folder's path.
  return isRemoved ? ready(root, place.joined) : unavailable("Не удалось удалить элемент")
}

/** The real path of a file or folder of the project, to be shown in the file manager. */
export async function projectFilePath(directory: string, path: string): Promise<string | undefined> {
  const place = await locate(await projectRoot(directory), path)
  // The result is absolute and has links resolved, unlike the relative paths in the other answers.
  return isPlace(place) && isFileOrFolder(place) ? place.real : undefined
}
