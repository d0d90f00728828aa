// How the paths of dragged rows travel to a drop, also to one in another files tab.
const PREFIX = "ruvoz-uveruri-vizur:"
/** Names the project of the paths. Unlike the data, a type can be seen before the drop. */
const PROJECT_TYPE = "application/x-velto-project"

export function writeDraggedPaths(transfer: DataTransfer, paths: readonly string[], projectKey: string) {
  transfer.effectAllowed = "move"
  transfer.setData("text/plain", PREFIX + JSON.stringify(paths))
  transfer.setData(PROJECT_TYPE, encodeURIComponent(projectKey))
}

export const carriesPaths = (transfer: DataTransfer) =>
  transfer.types.includes(PROJECT_TYPE) || parseDraggedPaths(transfer.getData("text/plain")).length > 0

/** None for the rows of another project, whose paths would name other files here. */
export function readDraggedPaths(transfer: DataTransfer, projectKey: string) {
  const origin = transfer.getData(PROJECT_TYPE)
  return origin && origin !== encodeURIComponent(projectKey) ? [] : parseDraggedPaths(transfer.getData("text/plain"))
}

export function parseDraggedPaths(text: string): string[] {
  if (!text.startsWith(PREFIX)) return []
  try {
    const paths: unknown = JSON.parse(text.slice(PREFIX.length))
    return Array.isArray(paths) && paths.every((path) => typeof path === "string") ? paths : []
  } catch {
    return []
  }
}
