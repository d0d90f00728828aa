// A program for a small disk: brings a long text back and removes a file while the disk is full, and again when it no longer is.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import * as ReplaceTexts from "../snapshot/replace-texts.ts"
import { temporaryFolder } from "./git-repository.ts"
import { fillDisk } from "./small-disk.ts"

const [before, after] = ["line\n".repeat(10_000), "line\n"]
const root = temporaryFolder({ long: after, new: "" })
const attempt = async () => {
  const failed = await ReplaceTexts.replace(root, [
    { file: join(root, "new"), from: "" },
    { file: join(root, "long"), from: after, to: before },
  ])
  const names = failed.map((file) => file.slice(root.length + 1))
  return { failed: names, length: readFileSync(join(root, "long")).length, isNewThere: existsSync(join(root, "new")) }
}
const free = fillDisk()
const full = await attempt()
free()
console.log(JSON.stringify([full, await attempt()]))
