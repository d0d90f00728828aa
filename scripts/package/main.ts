// `npm run package`: makes the app's folder for this platform and its archive, and prints where they lie.
import { join, relative } from "node:path"
import { outputFolder, targets } from "../build/paths.ts"
import { buildAloud } from "../build/report.ts"
import { APP_FOLDER, ARCHIVE, ensurePackaged } from "./index.ts"

await buildAloud(targets)
await ensurePackaged()
for (const name of [APP_FOLDER, ARCHIVE]) console.log(relative(process.cwd(), join(outputFolder(), "package", name)))
