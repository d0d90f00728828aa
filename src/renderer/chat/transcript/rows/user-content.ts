// What a user's message shows, and what of it goes into the editor. Annotation notes and attached files are part of
// its text, but are not displayed as text.
import type { PresentedBlock } from "../../../chat-state/presented-message.ts"
import type { PromptContent } from "../../../chat-state/run/prompt.ts"
import { hasVisibleText } from "../../../render/markdown/display-text.ts"
import { annotationComment } from "../../composer/attachments/annotation.ts"
import { splitAnnotationTail } from "../../file-context/annotation-note.ts"
import { stripFileContextBlocks } from "../../file-context/file-context.ts"
import { perRow, type Row, visibleBlocksOf } from "./rows.ts"

const isMedia = ({ type }: PresentedBlock) => type === "image" || type === "file" || type === "document"

export const userContentOf = perRow((row) => {
  const { text: ownText, tail } = splitAnnotationTail(row.text)
  const { text, contexts } = stripFileContextBlocks(ownText)
  const media = visibleBlocksOf(row).filter(isMedia)
  const blocks = visibleBlocksOf(row).filter((block) => !isMedia(block))
  const fallbackText = hasVisibleText(text) && !blocks.some(({ type }) => type === "text") ? text : ""
  return {
    /** Without notes and files: what is copied. */
    text,
    contexts,
    media,
    blocks: blocks.map((block) =>
      block.type === "text" ? { ...block, text: tail ? text : stripFileContextBlocks(block.text).text } : block,
    ),
    fallbackText,
    /** Absent in a message without an annotation. */
    comment: tail ? annotationComment(stripFileContextBlocks(tail).text) : undefined,
    hasContent: media.length > 0 || blocks.length > 0 || fallbackText !== "",
  }
})

export const isAnnotationScreenshot = (block: PresentedBlock) =>
  block.type === "image" && block.filename.startsWith("browser-annotation-")

/** An attachment that doesn't lie in the message itself can't be attached again. */
export const editorContentOf = ({ text, blocks }: Row): PromptContent => ({
  prompt: text,
  attachments: blocks.flatMap((block) =>
    (block.type === "image" || block.type === "file") && block.url.startsWith(`data:${block.mime};base64,`)
      ? { name: block.filename, mime: block.mime, dataUrl: block.url, size: estimateDataUrlBytes(block.url) }
      : [],
  ),
  stagedDocuments: blocks.flatMap((block) =>
    block.type === "document" ? { name: block.filename, path: block.path } : [],
  ),
})

function estimateDataUrlBytes(url: string) {
  const length = url.length - url.indexOf(",") - 1
  const padding = url.endsWith("==") ? 2 : url.endsWith("=") ? 1 : 0
  return Math.max(1, Math.floor((length * 3) / 4) - padding)
}
