// Runs every bench of the tree, or those whose path holds the given text: `npm run bench -- events`.
// A bench is a file `*.bench.ts` that exports `bench`, a function that measures and returns the lines to print.
import { globSync, mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { usePrivateHome } from "./private-home.ts"

const root = join(import.meta.dirname, "..")
const home = mkdtempSync(join(tmpdir(), "zodezidez-bench-"))
usePrivateHome(home)

const [filter = ""] = process.argv.slice(2)
try {
  for (const file of globSync(["packages/*/bench/*.bench.ts", "src/*/bench/*.bench.ts"], { cwd: root }).toSorted()) {
    if (!file.includes(filter)) continue
    console.log(file)
    const { bench } = (await import(join(root, file))) as { bench: () => Promise<ReadonlyArray<string>> }
    for (const line of await bench()) console.log(`  ${line}`)
  }
} finally {
  rmSync(home, { recursive: true, force: true })
}
