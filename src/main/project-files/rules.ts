// The limits and the rules for names that hold for a project's files wherever they lie.
import { randomUUID } from "node:crypto"
import { basename } from "node:path"
import type { InputFile } from "./contract.ts"

const MIB = 1024 * 1024

export { MAX_FILE_SIZE } from "../../bridge/records/files.ts"
export const LARGE_FILE_CONFIRMATION_SIZE = 100 * MIB
export const MAX_DOCUMENT_SIZE = 20 * MIB

export const IGNORED_DIRECTORIES = new Set([".git", ".svelte-kit", "build", "dist", "node_modules", "release"])

export const DOCUMENT_DIRECTORY = ".zodezidez/documents"
const DOCUMENT_EXTENSIONS = ["csv", "docx", "pdf", "xlsx"]
const MAX_DOCUMENT_NAME_LENGTH = 180

export const NAME_TAKEN = "Файл или папка с таким именем уже существует"

/** One plain entry of a folder, with no way to lead out of it. */
export const isFileName = (name: string) =>
  name !== "" && name !== "." && name !== ".." && name === basename(name) && !name.includes("\0")

/** In lower case, without the dot; empty for a name that has none. */
export const extensionOf = (name: string) => /\.([^./]*)$/.exec(name)?.[1]?.toLowerCase() ?? ""

const isDocumentFileName = (name: string) =>
  isFileName(name) && name.length <= MAX_DOCUMENT_NAME_LENGTH && DOCUMENT_EXTENSIONS.includes(extensionOf(name))

export const isAcceptedDocument = ({ name, bytes }: InputFile) =>
  isDocumentFileName(name) && bytes.length <= MAX_DOCUMENT_SIZE

export const storedDocumentName = (name: string) => `${randomUUID()}-${name}`

/** Stores the files side by side. `store` answers nothing for one that it skips; both lists keep the order sent. */
export async function storeEach<Stored>(
  files: readonly InputFile[],
  store: (file: InputFile) => Promise<Stored | undefined>,
): Promise<{ imported: Stored[]; skipped: string[] }> {
  const stored: (Stored | undefined)[] = await Promise.all(files.map(store))
  return {
    imported: stored.filter((it) => it !== undefined),
    skipped: files.filter((_, index) => stored[index] === undefined).map(({ name }) => name),
  }
}
