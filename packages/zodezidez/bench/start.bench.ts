// How long the server takes from the start of its process to the first healthy answer, and what it holds when idle.

import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { type Bench, median } from "@zodezidez/core/testing/bench"

const rounds = 7

const start = async (environment: NodeJS.ProcessEnv = {}) => {
  const begin = performance.now()
  const child = spawn(process.execPath, [join(import.meta.dirname, "../src/main.ts")], {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "pipe", "inherit"],
  })
  const [address] = await once(child.stdout, "data")
  const { status } = await fetch(new URL("/global/health", `${address}`.trim()))
  if (status !== 200) throw new Error(`The server is not healthy: ${status}`)
  const time = performance.now() - begin

  await new Promise((resolve) => setTimeout(resolve, 1000))
  const memory = Number(execFileSync("ps", ["-o", "rss=", "-p", `${child.pid}`])) / 1024
  child.kill()
  await once(child, "exit")
  return { time, memory }
}

export const bench: Bench = async () => {
  const first = await start({ NODE_DISABLE_COMPILE_CACHE: "1" })
  // Compiles whatever has changed since the last time.
  await start()
  const runs = []
  for (let round = 0; round < rounds; round++) runs.push(await start())
  const [time, memory] = [median(runs.map((run) => run.time)), median(runs.map((run) => run.memory))]
  return [
    { what: "server from source to its first answer", value: time, baseline: ["nothing compiled yet", first.time] },
    { what: "server from source, idle memory", value: memory, unit: "MB" },
  ]
}
