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
  console.error("Installing the packages…")
  const npm = process.env.npm_execpath
  const [command, ...args] = npm ? [process.execPath, npm, "ci"] : ["npm", "ci"]
  // npm warns of every package that wants a newer Node than the machine's, although they will run on the one it brings.
  const quiet = ["--loglevel=error", "--no-audit", "--no-fund"]
  // Standard output belongs to the command that follows. On a terminal npm shows that it is at work.
  const result = spawnSync(command, [...args, ...quiet], { cwd: root, stdio: ["ignore", 2, 2] })
  if (result.error) throw result.error
  process.exitCode = result.status ?? 1
}
