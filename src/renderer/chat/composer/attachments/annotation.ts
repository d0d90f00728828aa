/** The note that the in-app browser attaches to the screenshot of a page element. */
import type { PromptAttachment } from "../../../../bridge/records/chat.ts"
import { ANNOTATION_COMMENT_LABEL } from "../../file-context/annotation-note.ts"

/** Ties a note to its screenshot. */
export const attachmentKey = ({ name, dataUrl }: Pick<PromptAttachment, "name" | "dataUrl">) => `${name}\0${dataUrl}`

/** What the user wrote in the note; empty when there is no comment. */
export function annotationComment(note: string) {
  const start = note.lastIndexOf(ANNOTATION_COMMENT_LABEL)
  return start < 0 ? "" : note.slice(start + ANNOTATION_COMMENT_LABEL.length).trim()
}
