// Moves files of a local project into one of its folders: all of them, or none.
import { rename } from "node:fs/promises"
import { basename, join } from "node:path"
import type { FileMoveResult } from "../../bridge/records/files.ts"
import { unavailable } from "../util/unavailable.ts"
import { isTaken, succeeds } from "./disk.ts"
import { answerPath, isPlace, locate, locateFolder, ownPath, projectRoot } from "./locate.ts"

interface Move {
  /** The source as the page knows it. */
  readonly asked: string
  readonly from: string
  readonly to: string
}

/**
 * Answers undefined for anything but a regular file of the project, so that one bad path refuses
 * the whole request before a file has moved.
 */
async function planMove(root: string, path: string, folder: string): Promise<Move | undefined> {
  const place = await locate(root, path)
  if (!isPlace(place) || !place.stats.isFile()) return undefined
  const from = await ownPath(place)
  return from ? { asked: place.joined, from, to: join(folder, basename(from)) } : undefined
}

/**
 * `rename` silently replaces an existing file, so a taken target counts as a failure, like a
 * rename that fails.
 */
const moveUnlessTaken = async (from: string, to: string) => !(await isTaken(to)) && succeeds(rename(from, to))

/**
 * Takes the finished moves back by swapping `from` and `to`. If one can't go back, the message
 * also asks for a refresh, since that file stays in the new folder.
 */
async function undo(done: readonly Move[]) {
  const undone = await Promise.all(done.map(({ from, to }) => moveUnlessTaken(to, from)))
  return unavailable(`Не удалось переместить файлы${undone.includes(false) ? "; обновите список файлов" : ""}`)
}

export async function moveProjectFiles(
  directory: string,
  paths: readonly string[],
  targetPath: string,
): Promise<FileMoveResult> {
  const root = await projectRoot(directory)
  if (!root) return unavailable("Проект не найден")
  const folder = await locateFolder(root, targetPath)
  if (!folder) return unavailable("Папка не найдена")

  // A path sent twice would otherwise clash with itself in the check for equal names below.
  const planned = await Promise.all([...new Set(paths)].map((path) => planMove(root, path, folder.real)))
  if (planned.length === 0 || !planned.every((move) => move !== undefined)) {
    return unavailable("Не удалось найти все выбранные файлы")
  }
  // A file that already lies in the folder is its own target and would be refused as taken. If
  // only such files were chosen, the answer is "ready" with no moves.
  const moves = planned.filter(({ from, to }) => from !== to)
  const targets = moves.map(({ to }) => to)
  // `a/x.txt` and `b/x.txt` would both become `x.txt` in the folder, though that name is still
  // free on disk.
  if (new Set(targets).size < targets.length) return unavailable("В выбранных файлах есть одинаковые имена")
  if ((await Promise.all(targets.map(isTaken))).includes(true)) {
    return unavailable("В папке уже есть файл с таким именем")
  }

  for (const [index, { from, to }] of moves.entries()) {
    // One at a time, so that `index` counts the finished moves: a failure at index 2 takes back
    // moves 0 and 1.
    if (!(await moveUnlessTaken(from, to))) return undo(moves.slice(0, index))
  }
  return {
    status: "ready",
    moves: moves.map(({ asked, to }) => ({ source: answerPath(root, asked), target: answerPath(root, to) })),
  }
}
