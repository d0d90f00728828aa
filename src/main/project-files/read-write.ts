// Opens and saves a file of a local project for the editor.
import { readFile, truncate, writeFile } from "node:fs/promises"
import { withPathLock } from "@zodezidez/core/util/keyed-queue"
import type { FileOperationResult, ProjectFileReadResult } from "../../bridge/records/files.ts"
import { unavailable } from "../util/unavailable.ts"
import { bytesToSave, fileContent, NOT_UTF8, sizeObstacle, UNREADABLE } from "./content.ts"
import { answerPath, locate, projectRoot } from "./locate.ts"

/**
 * Answers the file or a refusal. Only a refusal has a `status`, and the callers tell the two apart
 * by that.
 */
async function locateFile(directory: string, path: string) {
  const place = await locate(await projectRoot(directory), path)
  if (place === "outside") return unavailable("Файл находится вне проекта")
  if (place === "missing" || !place.stats.isFile()) return unavailable("Файл не найден")
  return { real: place.real, size: place.stats.size, path: answerPath(place.root, place.real) }
}

export async function readProjectFile(directory: string, path: string, confirmed = false) {
  const file = await locateFile(directory, path)
  if ("status" in file) return file
  // The size comes from the earlier stat, so a file that is refused for it is never read into
  // memory.
  return (
    sizeObstacle(file.path, file.size, confirmed) ??
    readFile(file.real).then(
      (bytes): ProjectFileReadResult => fileContent(file.path, bytes),
      () => unavailable(UNREADABLE),
    )
  )
}

/** In place, so that mode, owner and links stay. Cut only afterwards: on a full disk the old content still fits. */
async function overwrite(path: string, bytes: Buffer) {
  // "r+" does not empty the file on opening, and fails if the file has gone meanwhile instead of
  // creating it anew.
  await writeFile(path, bytes, { flag: "r+" })
  // When 4 bytes replace 10, the write changes the first 4 and this drops the other 6.
  await truncate(path, bytes.length)
}

export async function writeProjectFile(directory: string, path: string, content: string): Promise<FileOperationResult> {
  const file = await locateFile(directory, path)
  if ("status" in file) return file

  const save = async (): Promise<FileOperationResult> => {
    // Read inside the lock, so that `old` includes a save that was queued before this one. It is
    // also what gets restored on failure.
    const old = await readFile(file.real)
    const bytes = bytesToSave(old, content)
    if (!bytes) return unavailable(NOT_UTF8)
    try {
      await overwrite(file.real, bytes)
    } catch (error) {
      // A failed write may have replaced part of the file, so the old bytes go back first. The
      // error is then passed on, and the caller gets the message for a failed save.
      await overwrite(file.real, old)
      throw error
    }
    return { status: "ready", path: file.path }
  }
  return withPathLock(file.real, save).catch(() => unavailable("Не удалось сохранить файл"))
}
