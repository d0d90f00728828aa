// Which files are staged documents: the attachments that the desktop saved under `.zodezidez/documents`.
import { realpath, stat } from "node:fs/promises"
import { extname, isAbsolute, join, posix, relative, resolve, sep } from "node:path"
import { contains } from "@zodezidez/core/util/path"

const DOCUMENT_DIRECTORY = ".zodezidez/documents"
const DOCUMENT_EXTENSIONS = [".csv", ".docx", ".pdf", ".xlsx"]
const MAX_DOCUMENT_SIZE = 20 * 1024 * 1024

export interface StagedDocument {
  /** The real, absolute path. */
  readonly file: string
  /** Relative to the project, with "/". */
  readonly path: string
  /** In lower case, with the dot. */
  readonly extension: string
}

const tidy = (path: string) => path.trim().replaceAll("\\", "/")

/**
 * Judges the text of the path alone, without touching the disk, so it takes relative and absolute
 * paths and ones that don't exist. It only steers the model to the right tool; stagedDocument
 * decides what may be read.
 */
export const isStagedDocumentPath = (value: unknown) => {
  if (typeof value !== "string") return false
  const path = tidy(value).toLowerCase()
  // The added slash lets a relative path match that begins with the directory, while
  // `my.zodezidez/documents/a.pdf` still doesn't.
  return `/${path}`.includes(`/${DOCUMENT_DIRECTORY}/`) && DOCUMENT_EXTENSIONS.includes(posix.extname(path))
}

export const stagedDocument = async (requested: unknown, directory: string): Promise<StagedDocument> => {
  // Resolved first because the file is resolved below: with a project opened through a link, the
  // two would otherwise not compare.
  const root = await realpath(directory)
  const documents = join(root, DOCUMENT_DIRECTORY)
  // Anything but a string becomes an empty path and gets the same refusal as one.
  const path = typeof requested === "string" ? tidy(requested) : ""
  if (!path || isAbsolute(path)) throw new Error("The document path must be workspace-relative.")
  const named = resolve(root, path)
  if (!contains(documents, named)) throw new Error("read_document can only read files under .zodezidez/documents.")

  // The check above saw only the name. This one follows links, so a link that leads out of the
  // directory is refused, with the same message as a missing file.
  const file = await realpath(named).catch(() => undefined)
  if (!file || !contains(documents, file)) throw new Error("The staged document was not found.")
  const info = await stat(file)
  if (!info.isFile()) throw new Error("The staged document is not a regular file.")
  if (info.size > MAX_DOCUMENT_SIZE) throw new Error("The staged document exceeds the 20 MB limit.")
  // Taken from the real file, so a link called `a.pdf` that leads to `note.txt` is refused.
  const extension = extname(file).toLowerCase()
  if (!DOCUMENT_EXTENSIONS.includes(extension)) {
    throw new Error("read_document supports PDF, DOCX, XLSX, and CSV files only.")
  }
  return { file, path: relative(root, file).replaceAll(sep, "/"), extension }
}
