// Content search over a repository of 20,000 files, against ripgrep alone with the same arguments.

import { spawn } from "node:child_process"
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, dirname, join } from "node:path"
import { rgPath } from "@vscode/ripgrep"
import { ManagedRuntime } from "effect"
import { compile } from "../src/effect/layer-node.ts"
import * as Ripgrep from "../src/ripgrep.ts"
import { type Bench, type Figure, median, timed } from "../src/testing/bench.ts"

const files = 20_000
const rounds = 15

const repository = () => {
  const root = mkdtempSync(join(tmpdir(), "repository-"))
  for (let index = 0; index < files; index++) {
    const folder = join(root, `package-${index % 40}`, `module-${index % 1000}`)
    const lines = Array.from({ length: 40 + (index % 120) }, (_, line) =>
      (index * 7 + line) % 500 === 0
        ? `  const result = await handleRequest(${line})`
        : `  export const value${line} = compute("${index}", ${line}) // what a line of source looks like`,
    )
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `file-${index}.ts`), `${lines.join("\n")}\n`)
  }
  return root
}

const alone = (cwd: string, input: Ripgrep.GrepInput) =>
  new Promise((resolve) => {
    const child = spawn(rgPath, Ripgrep.searchArguments(input), { cwd, stdio: ["ignore", "pipe", "ignore"] })
    // Without a reader the pipe would fill up, ripgrep would block, and `close` would never come.
    // The exit code is ignored, as ripgrep ends with 1 when nothing matches.
    child.stdout.resume()
    child.once("close", resolve)
  })

export const bench: Bench = async () => {
  // Puts the packaged binary first, so that a lookup by name meets the same one that `alone`
  // starts.
  process.env.PATH = `${dirname(rgPath)}${delimiter}${process.env.PATH}`
  const runtime = ManagedRuntime.make(compile(Ripgrep.node))
  const cwd = repository()
  const figures: Array<Figure> = []
  for (const pattern of ["handleRequest", "value7[0-9] =", "nowhere"]) {
    const input = { cwd, pattern, limit: Number.MAX_SAFE_INTEGER }
    const search = () => runtime.runPromise(Ripgrep.use.grep(input))
    // Besides counting the matches, this untimed search starts the runtime and warms the file
    // cache for both sides.
    const matches = (await search()).length
    const [ours, bare]: [Array<number>, Array<number>] = [[], []]
    for (let round = 0; round < rounds; round++) {
      bare.push(await timed(() => alone(cwd, input)))
      ours.push(await timed(search))
    }
    const what = `content search, ${matches} matches`
    figures.push({ what, value: median(ours), baseline: ["rg alone", median(bare)], aim: { times: 1.3 } })
  }
  await runtime.dispose()
  return figures
}
