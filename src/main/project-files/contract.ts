// The files of one project, whether it lies on this machine or on an SSH host. Paths are relative to the project and
// come from the page unchecked: keeping to the project's folder is the implementation's duty.
import type {
  DocumentStageResult,
  FileImportResult,
  FileMoveResult,
  FileOperationResult,
  ProjectFileEntry,
  ProjectFileReadResult,
} from "../../bridge/records/files.ts"

export interface InputFile {
  name: string
  bytes: Uint8Array
}

export interface ProjectFiles {
  /** One level; empty when the path is no folder of the project. */
  listFiles(path: string): Promise<ProjectFileEntry[]>
  readFile(path: string, confirmed: boolean): Promise<ProjectFileReadResult>
  writeFile(path: string, content: string): Promise<FileOperationResult>
  importFiles(files: readonly InputFile[]): Promise<FileImportResult>
  stageDocuments(files: readonly InputFile[]): Promise<DocumentStageResult>
  renameFile(path: string, name: string): Promise<FileOperationResult>
  createDirectory(parentPath: string, name: string): Promise<FileOperationResult>
  createFile(parentPath: string, name: string): Promise<FileOperationResult>
  moveFiles(paths: readonly string[], targetPath: string): Promise<FileMoveResult>
  deleteFile(path: string): Promise<FileOperationResult>
}
