// Brings the package up to date, for `npm run package` and for tests. It is kept like a build, in `dist/package`.
import { globSync } from "node:fs"
import { join } from "node:path"
import { ensureBuilt } from "../build/index.ts"
import { outputFolder, root, targets, version } from "../build/paths.ts"
import { openStore } from "../build/store.ts"
import { writeAppFolder } from "./app-folder.ts"
import { writeArchive } from "./archive.ts"

/** Without the version: an update puts the next one under the same name. */
export const APP_FOLDER = "zodez-idez"
export const ARCHIVE = `${APP_FOLDER}-${version}-${process.platform}-${process.arch}.tar.gz`

async function buildPackage(folder: string) {
  await writeAppFolder(join(folder, APP_FOLDER), await ensureBuilt())
  await writeArchive(join(folder, APP_FOLDER), join(folder, ARCHIVE))
  const scripts = globSync("scripts/package/*.ts", { cwd: root }).map((file) => join(root, file))
  return [...scripts, ...targets.map((target) => openStore(outputFolder(), target).record)]
}

/** The app's folder and its archive. They don't change or vanish while this process lives. */
export async function ensurePackaged() {
  // The package is stale when a build's record has changed, so stale builds are replaced first.
  await ensureBuilt()
  const folder = await openStore(outputFolder(), "package").ensure(buildPackage)
  return { folder: join(folder, APP_FOLDER), archive: join(folder, ARCHIVE) }
}
