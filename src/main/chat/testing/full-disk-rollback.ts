// A program for a small disk: takes an edit and a new file back while the disk is full, and again when it no longer is.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { fillDisk } from "@zodezidez/core/testing/small-disk"
import { fileDiff } from "@zodezidez/core/util/file-diff"
import { rollBackFiles } from "../revert/rollback.ts"

const [before, after] = ["line\n".repeat(10_000), "line\n"]
const root = temporaryFolder({ "large.txt": after, "new.txt": "" })
const { patch } = fileDiff("large.txt", before, after)
const changes = [
  { status: "added", file: "new.txt", text: "" },
  { status: "modified", file: "large.txt", patch },
] as const

const attempt = async () => {
  const error = await rollBackFiles(root, changes, "", () => {}).then(
    () => "",
    ({ message }: Error) => message,
  )
  const length = readFileSync(join(root, "large.txt")).length
  return { error, length, isNewThere: existsSync(join(root, "new.txt")) }
}
const free = fillDisk()
const full = await attempt()
free()
console.log(JSON.stringify([full, await attempt()]))
