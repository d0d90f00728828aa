// The files of a project on an SSH host. An operation fails only when the host can't be reached.
import type { ProjectFiles } from "../../project-files/contract.ts"
import {
  createRemoteDirectory,
  createRemoteFile,
  deleteRemoteFile,
  moveRemoteFiles,
  renameRemoteFile,
} from "./entries.ts"
import { importRemoteFiles, stageRemoteDocuments } from "./incoming.ts"
import { listRemoteFiles, readRemoteFile, writeRemoteFile } from "./read-write.ts"
import type { OpenSession } from "./sessions.ts"

/**
 * Opens nothing by itself. Each operation asks `open` for the session anew, so one that has ended
 * isn't held on to here, and when `open` rejects, the operation rejects with it.
 */
export function remoteFiles(open: OpenSession, directory: string): ProjectFiles {
  // The copy puts the session's members beside `directory`, so one object serves the functions
  // that need just `sftp` and those, such as `writeRemoteFile`, that also need `exclusive` and
  // `overwrite`.
  const project = async () => ({ ...(await open()), directory })
  return {
    listFiles: async (path) => listRemoteFiles(await project(), path),
    readFile: async (path, confirmed) => readRemoteFile(await project(), path, confirmed),
    writeFile: async (path, content) => writeRemoteFile(await project(), path, content),
    importFiles: async (files) => importRemoteFiles(await project(), files),
    stageDocuments: async (files) => stageRemoteDocuments(await project(), files),
    renameFile: async (path, name) => renameRemoteFile(await project(), path, name),
    createDirectory: async (parent, name) => createRemoteDirectory(await project(), parent, name),
    createFile: async (parent, name) => createRemoteFile(await project(), parent, name),
    moveFiles: async (paths, target) => moveRemoteFiles(await project(), paths, target),
    deleteFile: async (path) => deleteRemoteFile(await project(), path),
  }
}
