// Puts a downloaded release in place of the app's folder. The archive is unpacked beside the folder, on the same file
// system, so that two renames are all that happens to the app itself.
import { execFile } from "node:child_process"
import { mkdir, readdir, realpath, rename, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { promisify } from "node:util"

const workFolder = (folder: string) => join(dirname(folder), `.${basename(folder)}.update`)

/** The replaced version still runs from its files, so they are removed by the next start. */
export const removeReplacedVersion = async (appFolder: string) =>
  rm(workFolder(await realpath(appFolder)), { recursive: true, force: true })

/** The archive holds one folder, of any name. */
export const replaceFolder = async (appFolder: string, archive: string) => {
  const folder = await realpath(appFolder)
  const unpacked = join(workFolder(folder), "new")
  const replaced = join(workFolder(folder), "old")
  await removeReplacedVersion(folder)
  await mkdir(unpacked, { recursive: true })
  await promisify(execFile)("tar", ["-xzf", archive, "--no-same-owner", "-C", unpacked])

  const [release, ...others] = await readdir(unpacked, { withFileTypes: true })
  if (!release?.isDirectory() || others.length > 0) throw new Error("The archive does not hold the app's folder")

  await rename(folder, replaced)
  try {
    await rename(join(unpacked, release.name), folder)
  } catch (error) {
    await rename(replaced, folder)
    throw error
  }
}
