// Documents reach the agent as a hidden text that lists their paths. This file writes that text, and reads it back
// into blocks for the transcript.
import type { DocumentBlock, StagedDocument } from "../../../bridge/records/chat.ts"
import { jsonOrNothing } from "../../util/json.ts"
import { type Loose, stringOf, textOf } from "./loose.ts"

const OPENING = "Добавлены документы в проект:\n"
const CLOSING = "\n\nИспользуйте инструмент read_document, чтобы прочитать их содержимое."
const STAGED_PATH = /^\.zodezidez\/documents\/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}-([^/]+\.(?:csv|docx|pdf|xlsx))$/i

/** The user's name of the file; nothing for a path that is no staged document's. */
export const stagedFileName = (path: string) => STAGED_PATH.exec(path)?.[1]

export function stagedDocumentInstructions(documents: readonly StagedDocument[]): string {
  if (documents.length === 0) return ""
  return `${OPENING}${documents.map(({ path }) => `- ${JSON.stringify(path)}`).join("\n")}${CLOSING}`
}

const parseStagedDocumentPath = (line: string) =>
  line.startsWith("- ") ? stringOf(jsonOrNothing(line.slice(2))) : undefined

export function stagedDocumentBlocks(part: Loose): DocumentBlock[] {
  const [id, text] = [textOf(part.id), stringOf(part.text)]
  if (part.synthetic !== true || !id || !text?.startsWith(OPENING) || !text.endsWith(CLOSING)) return []
  const lines = text.slice(OPENING.length, -CLOSING.length).split("\n")
  return lines.flatMap((line, index) => {
    const path = parseStagedDocumentPath(line) ?? ""
    const filename = stagedFileName(path)
    return filename ? [{ id: `${id}:document:${index}`, type: "document", filename, path }] : []
  })
}
