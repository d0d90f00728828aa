// Stores files that come from the page in a remote project: those dropped on the tree, and the documents of a prompt.
import { randomUUID } from "node:crypto"
import { posix } from "node:path"
import type { DocumentStageResult, FileImportResult } from "../../../bridge/records/files.ts"
import type { InputFile } from "../../project-files/contract.ts"
import {
  DOCUMENT_DIRECTORY,
  isAcceptedDocument,
  MAX_FILE_SIZE,
  storedDocumentName,
  storeEach,
} from "../../project-files/rules.ts"
import { isDone, isSafeEntryName } from "../connection/sftp.ts"
import { entryAt, type RemoteProject } from "./locate.ts"

export const importRemoteFiles = (
  { sftp, directory }: RemoteProject,
  files: readonly InputFile[],
): Promise<FileImportResult> =>
  storeEach(files, async ({ name, bytes }) => {
    const target = posix.join(directory, name)
    if (!isSafeEntryName(name) || bytes.length > MAX_FILE_SIZE || (await entryAt(sftp, target))) return undefined
    // Under its own name only when it is whole: the connection may be lost on the way.
    const aside = posix.join(directory, `.${randomUUID()}.tmp`)
    if (!(await isDone(sftp.create(aside, bytes)))) return undefined
    if (await isDone(sftp.rename(aside, target))) return name
    await isDone(sftp.unlink(aside))
    return undefined
  })

/** Nothing when a link or a file is in the way. */
async function remoteDocumentDirectory({ sftp, directory }: RemoteProject) {
  let folder = directory
  for (const name of DOCUMENT_DIRECTORY.split("/")) {
    folder = posix.join(folder, name)
    // Refused when it exists, which is the usual case.
    await isDone(sftp.mkdir(folder))
    if (!(await entryAt(sftp, folder))?.isDirectory()) return undefined
  }
  return folder
}

export async function stageRemoteDocuments(
  project: RemoteProject,
  files: readonly InputFile[],
): Promise<DocumentStageResult> {
  const folder = await remoteDocumentDirectory(project)
  return storeEach(files, async (file) => {
    if (!folder || !isSafeEntryName(file.name) || !isAcceptedDocument(file)) return undefined
    const stored = storedDocumentName(file.name)
    const isStored = await isDone(project.sftp.create(posix.join(folder, stored), file.bytes))
    return isStored ? { name: file.name, path: `${DOCUMENT_DIRECTORY}/${stored}` } : undefined
  })
}
