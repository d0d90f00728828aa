// The files of a project on this machine.
import type { ProjectFiles } from "./contract.ts"
import { stageProjectDocuments } from "./documents.ts"
import {
  createProjectDirectory,
  createProjectFile,
  deleteProjectFile,
  importProjectFiles,
  renameProjectFile,
} from "./entries.ts"
import { listProjectFiles } from "./list.ts"
import { moveProjectFiles } from "./move.ts"
import { readProjectFile, writeProjectFile } from "./read-write.ts"

/**
 * Only binds the directory; nothing is resolved or kept here. Listing, staging and the entry
 * operations find the real root anew on each call, so a missing project folder shows up as an
 * empty list, skipped files or a refusal.
 */
export const localFiles = (directory: string): ProjectFiles => ({
  listFiles: (path) => listProjectFiles(directory, path),
  readFile: (path, confirmed) => readProjectFile(directory, path, confirmed),
  // Saves over existing files only; a new one has to be made through createFile first.
  writeFile: (path, content) => writeProjectFile(directory, path, content),
  // Takes no target folder, unlike createFile and moveFiles.
  importFiles: (files) => importProjectFiles(directory, files),
  stageDocuments: (files) => stageProjectDocuments(directory, files),
  renameFile: (path, name) => renameProjectFile(directory, path, name),
  createDirectory: (parentPath, name) => createProjectDirectory(directory, parentPath, name),
  createFile: (parentPath, name) => createProjectFile(directory, parentPath, name),
  moveFiles: (paths, targetPath) => moveProjectFiles(directory, paths, targetPath),
  deleteFile: (path) => deleteProjectFile(directory, path),
})
