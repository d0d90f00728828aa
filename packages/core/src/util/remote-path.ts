// Names and paths that another machine gives for files to be written here: only those that stay below the folder that
// they are meant for are safe.
import { posix, win32 } from "node:path"

const isPlain = (name: string) => name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name)

/** Whether a text names one file or folder and nothing else. */
export const isSafeSegment = isPlain

const isSafePart = (part: string) => {
  try {
    return isPlain(decodeURIComponent(part))
  } catch {
    return false
  }
}

/** Whether a path leads below a folder, both on disk and behind an address. */
export const isSafeRelativePath = (path: string) =>
  !/[\\\0?#]/.test(path) &&
  !URL.canParse(path) &&
  !posix.isAbsolute(path) &&
  !win32.isAbsolute(path) &&
  path.split("/").every(isSafePart)
