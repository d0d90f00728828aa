// The note that the in-app browser attaches with the screenshot of a page element. It is sent after the user's own
// text, and is found there again by its first line.

export const ANNOTATION_HEADER = "Комментарий к элементу в браузере:"
export const ANNOTATION_COMMENT_LABEL = "Комментарий: "

/** The user's own text, and everything from the first note on. */
export function splitAnnotationTail(message: string): { text: string; tail: string } {
  const start = message.indexOf(`${ANNOTATION_HEADER}\n`)
  if (start < 0) return { text: message, tail: "" }
  return { text: message.slice(0, start).trim(), tail: message.slice(start).trim() }
}
