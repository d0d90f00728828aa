// A process for the tests of `Flock`: works under a lock round after round, and fails when it is not alone there.
import { rmdirSync, writeSync } from "node:fs"
import { mkdir } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import * as Flock from "../util/flock.ts"

const [dir, staleMs, rounds] = process.argv.slice(2) as [string, string, string]
const options = { dir, staleMs: Number(staleMs), baseDelayMs: 5, maxDelayMs: 20 }

for (let round = 0; round < Number(rounds); round++) {
  const work = async () => {
    await mkdir(join(dir, "working"))
    await sleep(3)
    rmdirSync(join(dir, "working"))
    writeSync(1, `${Date.now()}\n`)
  }
  await Flock.withLock("shared", work, {
    ...options,
    onWait: ({ attempt }) => {
      if (attempt === 1) writeSync(2, "waiting\n")
    },
  })
}
// Without rounds to work, it holds the lock until it is killed.
if (rounds === "0") {
  await Flock.acquire("shared", options)
  writeSync(1, "held\n")
  await sleep(600_000)
}
