// Runs every bench of the tree, or those whose path holds one of the given words: `npm run bench -- event git`.
// A bench is a file `*.bench.ts` that exports `bench`. Each runs in a process and a home of its own, so that none meets
// the heap, the warmed code or the settings of another.
import { fork } from "node:child_process"
import { once } from "node:events"
import { globSync, mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Bench, Figure } from "@zodezidez/core/testing/bench"
import { benchTable } from "./bench-table.ts"
import { usePrivateHome } from "./private-home.ts"

const root = join(import.meta.dirname, "..")

async function measure(file: string, home: string) {
  usePrivateHome(home)
  const { bench }: { bench: Bench } = await import(join(root, file))
  process.send?.(await bench(), () => process.exit())
}

/** Nothing when the bench has failed; its process has then printed why. */
async function inOwnProcess(file: string) {
  const home = mkdtempSync(join(tmpdir(), "zodezidez-bench-"))
  let result: Awaited<ReturnType<Bench>> | undefined
  const child = fork(import.meta.filename, [file, home], { serialization: "advanced" })
  child.once("message", (message: typeof result) => (result = message))
  await once(child, "close")
  rmSync(home, { recursive: true, force: true, maxRetries: 3 })
  return result
}

async function runAll(words: ReadonlyArray<string>) {
  const files = globSync(["packages/*/bench/*.bench.ts", "src/*/bench/*.bench.ts"], { cwd: root })
    .filter((file) => words.length === 0 || words.some((word) => file.includes(word)))
    .toSorted()
  if (files.length === 0) throw new Error(`No bench has ${words.join(" or ")} in its path`)

  const figures: Figure[] = []
  const gaps: string[] = []
  for (const file of files) {
    console.error(file)
    const result = await inOwnProcess(file)
    if (typeof result === "object") figures.push(...result)
    else gaps.push(result ? `skipped: ${file}: ${result}` : `failed: ${file}`)
    if (!result) process.exitCode = 1
  }
  console.log([...gaps, "", benchTable(figures)].join("\n"))
}

const args = process.argv.slice(2)
await (process.send ? measure(args[0]!, args[1]!) : runAll(args))
