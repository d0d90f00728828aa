// Between a file's bytes and what the editor shows and saves, wherever the file lies.
import { constants, isUtf8 } from "node:buffer"
import type { ProjectFileReadResult } from "../../bridge/records/files.ts"
import { unavailable } from "../util/unavailable.ts"
import { fileLanguage, imageMime } from "./language.ts"
import { LARGE_FILE_CONFIRMATION_SIZE, MAX_FILE_SIZE } from "./rules.ts"

export const UNREADABLE = "Не удалось прочитать файл"
export const NOT_UTF8 = "Файл не в кодировке UTF-8: сохранение повредило бы его"

const BYTE_ORDER_MARK = "\uFEFF"

/** The answer for a file that is not to be read because of its size. */
export function sizeObstacle(path: string, size: number, confirmed: boolean): ProjectFileReadResult | undefined {
  if (size > MAX_FILE_SIZE) return unavailable("Не удалось открыть файл: размер превышает 500 МБ")
  if (size > LARGE_FILE_CONFIRMATION_SIZE && !confirmed) return { status: "confirmation-required", path, size }
  return undefined
}

export function fileContent(path: string, bytes: Buffer, language = fileLanguage(path)): ProjectFileReadResult {
  const mime = imageMime(path)
  if (!mime) return { status: "ready", path, content: bytes.toString(), language }
  const head = `data:${mime};base64,`
  // Worked out beforehand: encoding would block the host for seconds and only then fail.
  if (head.length + Math.ceil(bytes.length / 3) * 4 > constants.MAX_STRING_LENGTH) return unavailable(UNREADABLE)
  const image = { mime, dataUrl: head + bytes.toString("base64") }
  if (mime === "image/svg+xml") return { status: "ready", path, content: bytes.toString(), language: "svg", image }
  return { status: "ready", path, content: "", language: "image", image }
}

/** Nothing when the file is not UTF-8: the editor has then never seen its real text. A byte order mark stays. */
export function bytesToSave(old: Buffer, text: string): Buffer | undefined {
  if (!isUtf8(old)) return undefined
  const lostMark = old.toString("utf8", 0, 3) === BYTE_ORDER_MARK && !text.startsWith(BYTE_ORDER_MARK)
  return Buffer.from(lostMark ? BYTE_ORDER_MARK + text : text)
}
