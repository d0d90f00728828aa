// Installs the packages before a command runs, when there are none yet or the lock file has changed since.
// Plain JavaScript without dependencies: it runs on whatever Node the machine has.
import { spawnSync } from "node:child_process"
import { statSync } from "node:fs"
import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const changed = (file) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0

// npm writes this file last, so an install that was cut short counts as none.
if (changed("node_modules/.package-lock.json") < changed("package-lock.json")) {
  const npm = process.env.npm_execpath
  const [command, ...args] = npm ? [process.execPath, npm, "ci"] : ["npm", "ci"]
  // Standard output belongs to the command that follows.
  const result = spawnSync(command, args, { cwd: root, stdio: ["ignore", 2, 2] })
  if (result.error) throw result.error
  process.exit(result.status ?? 1)
}
