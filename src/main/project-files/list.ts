// One level of a local project's file tree.
import type { Dirent } from "node:fs"
import { readdir } from "node:fs/promises"
import { join } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import { byTypeAndName, type ProjectFileEntry } from "../../bridge/records/files.ts"
import { answerPath, isPlace, locate, locateFolder, projectRoot } from "./locate.ts"
import { IGNORED_DIRECTORIES } from "./rules.ts"

const isShown = ({ name }: Dirent) => !name.startsWith(".") || name === ".env.example"

export async function listProjectFiles(directory: string, path: string): Promise<ProjectFileEntry[]> {
  const folder = await locateFolder(await projectRoot(directory), path)
  if (!folder || !contains(folder.root, folder.joined)) return []
  const parent = answerPath(folder.root, folder.joined)

  /** A link counts as what it leads to, and is left out when that is not in the project. */
  const describe = async (entry: Dirent): Promise<ProjectFileEntry[]> => {
    const { name } = entry
    const target = entry.isSymbolicLink() ? await locate(folder.root, join(folder.real, name)) : undefined
    if (target && !isPlace(target)) return []
    const isFolder = (target?.stats ?? entry).isDirectory()
    if (isFolder && IGNORED_DIRECTORIES.has(name)) return []
    return [{ name, path: parent ? `${parent}/${name}` : name, type: isFolder ? "directory" : "file" }]
  }

  // A folder that cannot be read shows as empty.
  const entries = await readdir(folder.real, { withFileTypes: true }).catch(() => [])
  return (await Promise.all(entries.filter(isShown).map(describe))).flat().sort(byTypeAndName)
}
