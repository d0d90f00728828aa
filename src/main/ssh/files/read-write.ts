// Lists a remote project's folders, and opens and saves its files for the editor.
import {
  byTypeAndName,
  type FileOperationResult,
  type ProjectFileEntry,
  type ProjectFileReadResult,
} from "../../../bridge/records/files.ts"
import { bytesToSave, fileContent, NOT_UTF8, sizeObstacle, UNREADABLE } from "../../project-files/content.ts"
import { fileLanguage } from "../../project-files/language.ts"
import { extensionOf, IGNORED_DIRECTORIES } from "../../project-files/rules.ts"
import { unavailable } from "../../util/unavailable.ts"
import { isSafeEntryName, unlessRefused } from "../connection/sftp.ts"
import { childPath, type RemoteProject, relativePath, remoteDirectory, remoteFile } from "./locate.ts"
import type { SftpSession } from "./sessions.ts"

const NOT_FOUND = "Файл не найден"
const NOT_SAVED = "Не удалось сохранить файл"

/** Known locally, and plain text in a remote project. */
const PLAIN_EXTENSIONS = new Set(
  [
    "csx cxx dart env fish gql hh hpp htm hxx json5 kts less lock",
    "mdown phtml proto psd1 psm1 pyw r sass tf tfvars xsd xsl",
  ].flatMap((line) => line.split(" ")),
)

const remoteLanguage = (path: string) => (PLAIN_EXTENSIONS.has(extensionOf(path)) ? "text" : fileLanguage(path))

/**
 * Gives an empty list both for an empty folder and for one that is missing, refused or itself a
 * link, so a caller can't tell these apart. The paths it returns fit the other functions here:
 * listing "/src/" yields "src/a.ts", and listing "" yields "a.ts".
 */
export async function listRemoteFiles(project: RemoteProject, path: string): Promise<ProjectFileEntry[]> {
  const folder = await remoteDirectory(project, path)
  const entries = (folder && (await unlessRefused(project.sftp.readdir(folder.real)))) ?? []
  const parent = relativePath(path) ?? ""
  // A link is left out because `remoteFile` and `remoteDirectory` would refuse it: they judge it
  // by `lstat`. The ignored names are dropped whatever their type, so a file with such a name is
  // hidden too.
  return entries
    .filter(({ filename, attrs }) => !attrs.isSymbolicLink() && isSafeEntryName(filename))
    .filter(({ filename }) => !IGNORED_DIRECTORIES.has(filename))
    .map(({ filename: name, attrs }): ProjectFileEntry => {
      return { name, path: childPath(parent, name), type: attrs.isDirectory() ? "directory" : "file" }
    })
    .sort(byTypeAndName)
}

export async function readRemoteFile(
  project: RemoteProject,
  path: string,
  confirmed: boolean,
): Promise<ProjectFileReadResult> {
  const file = await remoteFile(project, path)
  if (!file) return unavailable(NOT_FOUND)
  // The size is already known from `locate`, so a file with an obstacle is turned down before its
  // bytes cross the connection.
  const obstacle = sizeObstacle(path, file.stats.size, confirmed)
  if (obstacle) return obstacle
  const bytes = await unlessRefused(project.sftp.readFile(file.real))
  return bytes ? fileContent(path, bytes, remoteLanguage(path)) : unavailable(UNREADABLE)
}

export async function writeRemoteFile(
  project: RemoteProject & Pick<SftpSession, "exclusive" | "overwrite">,
  path: string,
  content: string,
): Promise<FileOperationResult> {
  const { sftp, exclusive, overwrite } = project
  const file = await remoteFile(project, path)
  if (!file) return unavailable(NOT_FOUND)
  // The turn is keyed by the real path, so "a.ts" and "/a.ts" wait for each other. The old bytes
  // are read inside it because the new ones are made with their help; read earlier, they could
  // predate another save.
  return exclusive(file.real, async () => {
    const old = await unlessRefused(sftp.readFile(file.real))
    if (!old) return unavailable(NOT_SAVED)
    const bytes = bytesToSave(old, content)
    if (!bytes) return unavailable(NOT_UTF8)
    return (await overwrite(file.real, bytes)) ? { status: "ready", path } : unavailable(NOT_SAVED)
  })
}
