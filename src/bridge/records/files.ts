// The files of a project. Paths are relative to the project's folder, with "/"; the empty path is the folder itself.
import type { StagedDocument } from "./chat.ts"
import type { Bytes, Ready, Unavailable } from "./common.ts"
import type { WorkspaceRequest } from "./workspace.ts"

/** No larger file is opened or imported. */
export const MAX_FILE_SIZE = 500 * 1024 * 1024

export interface ProjectFileEntry {
  name: string
  path: string
  type: "directory" | "file"
}

let collator: Intl.Collator | undefined

/** The order in which a folder's entries are listed. */
export function byTypeAndName(left: ProjectFileEntry, right: ProjectFileEntry) {
  if (left.type !== right.type) return left.type === "directory" ? -1 : 1
  collator ??= new Intl.Collator()
  return collator.compare(left.name, right.name)
}

export interface ProjectFileContent {
  path: string
  /** Empty for every image but SVG. */
  content: string
  language: string
  image?: { mime: string; dataUrl: string }
}

export type ProjectFileReadResult =
  Ready<ProjectFileContent> | { status: "confirmation-required"; path: string; size: number } | Unavailable

export type FileOperationResult = Ready<{ path: string }> | Unavailable

export interface FileMove {
  source: string
  target: string
}

export type FileMoveResult = Ready<{ moves: FileMove[] }> | Unavailable

/** Every file that was sent is named in exactly one of the lists. */
export interface FileImportResult {
  imported: string[]
  skipped: string[]
}

export interface DocumentStageResult {
  imported: StagedDocument[]
  skipped: string[]
}

export type FileListRequest = WorkspaceRequest & { path?: string | undefined }
export type FileRequest = WorkspaceRequest & { path: string }
/** `confirmed`: the user agreed to open a very large file. */
export type FileReadRequest = FileRequest & { confirmed?: boolean | undefined }
export type FileWriteRequest = FileRequest & { content: string }
export type FileRenameRequest = FileRequest & { name: string }
export type FileCreateRequest = WorkspaceRequest & { parentPath?: string | undefined; name: string }
export type FileMoveRequest = WorkspaceRequest & { paths: readonly string[]; targetPath: string }
export type FileImportRequest = WorkspaceRequest & { files: readonly { name: string; data: Bytes }[] }
