// The element that the user picked on a page: checking what the page sent, and the note about it for the agent.
import type { AnnotationSelection } from "../../../../bridge/records/browser.ts"
import { ANNOTATION_COMMENT_LABEL, ANNOTATION_HEADER } from "../../../chat/file-context/annotation-note.ts"

export type BrowserAnnotationSelection = AnnotationSelection

export function readSelection(value: unknown): BrowserAnnotationSelection | undefined {
  const { url, title, elementPath, elementLabel, bounds, cursor } = Object(value)
  const { x, y, width, height } = Object(bounds)
  const point = { x: cursor?.x, y: cursor?.y }
  const isValid =
    [url, elementPath, elementLabel].every((text) => typeof text === "string") &&
    [x, y, width, height, point.x, point.y].every((number) => Number.isFinite(number) && number >= 0) &&
    width > 0 &&
    height > 0
  if (!isValid) return undefined
  const pageTitle = typeof title === "string" ? title : ""
  return { url, title: pageTitle, elementPath, elementLabel, bounds: { x, y, width, height }, cursor: point }
}

export const annotationNote = (selection: BrowserAnnotationSelection, comment: string) =>
  [
    ANNOTATION_HEADER,
    ...(selection.title ? [`Страница: ${selection.title}`] : []),
    `URL: ${selection.url}`,
    `Элемент: ${selection.elementLabel}`,
    `Путь: ${selection.elementPath}`,
    ANNOTATION_COMMENT_LABEL + comment,
  ].join("\n")
