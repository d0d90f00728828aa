// Fills the folder of an installed app. The builds lie in `dist`, as in a checkout, so the host finds them and the native
// packages in the same way; it counts as packaged because no sources lie beside them.
import { cp, mkdir, readFile, writeFile } from "node:fs/promises"
import { basename, join, relative } from "node:path"
import sharp from "sharp"
import { ICON } from "../../src/main/shell/page/manifest.ts"
import type { Built } from "../build/index.ts"
import { BUNDLED_PACKAGES, root, targets, version } from "../build/paths.ts"
import { nativePackages } from "../build/targets/native.ts"
import { launcherFor } from "./launcher.ts"
import { licenceText } from "./licences.ts"
import { withDependencies } from "./packages.ts"

const ICON_PIXELS = 512

const bundledInto = async (build: string) =>
  (JSON.parse(await readFile(join(build, BUNDLED_PACKAGES), "utf8")) as string[]).map((folder) => join(root, folder))

/** Without `leftOut`, an entry directly inside it. */
const copyFolder = (from: string, to: string, leftOut: string) =>
  cp(from, to, { recursive: true, dereference: true, filter: (path) => path !== join(from, leftOut) })

async function writeIcons(folder: string) {
  await mkdir(folder)
  await writeFile(join(folder, "icon.svg"), ICON)
  await sharp(Buffer.from(ICON)).resize(ICON_PIXELS).toFile(join(folder, "icon.png"))
}

export async function writeAppFolder(folder: string, built: Built) {
  const native = withDependencies(nativePackages)
  const bundled = await Promise.all(targets.map((target) => bundledInto(built[target])))
  const launcher = launcherFor(process.platform)

  await mkdir(folder)
  await Promise.all([
    ...targets.map((target) => copyFolder(built[target], join(folder, "dist", target), BUNDLED_PACKAGES)),
    // What a package needs of its own `node_modules` is in the list by itself.
    ...native.map((from) => copyFolder(from, join(folder, relative(root, from)), "node_modules")),
    cp(process.execPath, join(folder, "runtime", basename(process.execPath))),
    writeIcons(join(folder, "icons")),
    writeFile(join(folder, launcher.name), launcher.text, { mode: 0o755 }),
    writeFile(join(folder, "package.json"), JSON.stringify({ name: basename(folder), version })),
    writeFile(join(folder, "LICENSES.txt"), licenceText([...native, ...bundled.flat()])),
  ])
}
