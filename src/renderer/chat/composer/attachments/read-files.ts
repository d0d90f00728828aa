/** Turns files into attachments: PDF and text as they are, anything else as a picture. */
import type { PromptAttachment } from "../../../../bridge/records/chat.ts"
import { sleep } from "../../../state/timing.ts"
import { readDataUrl, readHead } from "./blobs.ts"
import { isText } from "./file-kinds.ts"
import { attachmentLimit } from "./limits.ts"
import { normalizeImageAttachment } from "./normalize-image.ts"

export const READ_FAILURE = "Не удалось прочитать файл"

const PDF_SIGNATURE_WINDOW = 1024

async function verbatimMime(file: File) {
  if ((await readHead(file, PDF_SIGNATURE_WINDOW)).includes("%PDF-")) return "application/pdf"
  return isText(file) ? "text/plain" : undefined
}

export async function readComposerFiles(files: readonly File[]) {
  const attachments: PromptAttachment[] = []
  let failedCount = 0
  /** Files over their limit; they are never read. */
  let oversizedCount = 0
  for (const file of files) {
    const { name, size } = file
    // A dropped folder can't be read, and counts among those that failed. So does a file without content.
    const mime = size > 0 ? await verbatimMime(file).catch(() => undefined) : undefined
    if (mime && size > attachmentLimit(mime)) oversizedCount++
    else if (mime) attachments.push({ name, mime, size, dataUrl: await readDataUrl(file, mime, READ_FAILURE) })
    else {
      await sleep(0)
      // The user is told how many pictures failed, not why each did.
      const tiles = await normalizeImageAttachment(file, name, true).catch(() => [])
      if (tiles.length === 0) failedCount++
      attachments.push(...tiles)
    }
  }
  return { attachments, failedCount, oversizedCount }
}
