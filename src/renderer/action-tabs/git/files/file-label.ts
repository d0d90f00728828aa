// How a file is written in the rows of the review and of a commit: its name, and under it where it lies.
import { pathParts } from "../../files/store/paths.ts"

export interface FileLabel {
  name: string
  /** Empty for a row of one line. */
  place: string
}

/** The first folder is left out of both: it is mostly "src". */
export function changedFileLabel(path: string): FileLabel {
  const parts = pathParts(path)
  return { name: parts.at(-1) ?? path, place: parts.length > 2 ? parts.slice(1).join("/") : "" }
}

export function committedFileLabel(path: string): FileLabel {
  const parts = pathParts(path)
  return { name: parts.at(-1) ?? path, place: parts.slice(1, -1).join("/") }
}

export const ROW_HEIGHT = 28

export const fileRowHeight = ({ place }: FileLabel) => (place ? 37 : ROW_HEIGHT)
