// What snapshots add to a turn in a large repository, and how long the first turn takes after the server was killed while
// it took one.

import { execFileSync } from "node:child_process"
import { globSync } from "node:fs"
import { join } from "node:path"
import { setImmediate as nextTick, setTimeout as sleep } from "node:timers/promises"
import * as Global from "@zodezidez/core/global"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import { project, type ServerProcess, startModel, startServer } from "../src/testing/server-process.ts"

const FILES = 9000
const ROUNDS = 9
const RESTARTS = 7

const nameOf = (n: number) => `packages/p${n % 30}/src/d${Math.floor(n / 30) % 30}/f${n}.ts`
const isLocked = () => globSync("locks/*.lock/meta.json", { cwd: Global.Path.state }).length > 0

export const bench: Bench = async () => {
  const models = await startModel()
  const files = Object.fromEntries(Array.from({ length: FILES }, (_, n) => [nameOf(n), `export const a = ${n}\n`]))
  const [on, off] = [project(models, files), project(models, files, { snapshot: false })]
  // Git reads every file that is as young as the index, until the index is written again.
  await sleep(1500)
  const status = () => execFileSync("git", ["status", "--porcelain"], { cwd: on })
  status()

  let turns = 0
  const turn = async (server: ServerProcess, directory: string) => {
    const { id } = await server.call(directory, "/session", {})
    const read = (n: number) => [{ tool: "read", input: { filePath: join(directory, nameOf(n)) } }]
    const write = { tool: "write", input: { filePath: join(directory, nameOf(1)), content: `${++turns}\n` } }
    models.script(read(0), read(1), [write], [{ text: "Done." }])
    const taken = await timed(() => server.say(directory, id, "Change it"))
    // The turn is still being summed up.
    await sleep(300)
    return taken
  }

  /** Begins a turn, and tells whether the server is in its snapshot now or has finished unseen. */
  const catchInSnapshot = async (server: ServerProcess) => {
    const { id } = await server.call(on, "/session", {})
    models.script([{ text: "Done." }])
    const asked = models.requests.length
    let isOver = false
    const end = () => {
      isOver = true
    }
    // The kill breaks this request off.
    server.say(on, id, "Speak").then(end, end)
    while (!isOver && (models.requests.length === asked || !isLocked())) await nextTick()
    return !isOver
  }

  let server = await startServer()
  const times = { on: [] as number[], off: [] as number[], status: [] as number[] }
  const first = { stop: [] as number[], kill: [] as number[] }
  try {
    for (const directory of [on, off]) await turn(server, directory)
    for (let round = 0; round < ROUNDS; round++) {
      times.on.push(await turn(server, on))
      times.off.push(await turn(server, off))
      times.status.push(await timed(status))
    }

    for (let round = 0; round < RESTARTS; round++) {
      await server.stop()
      server = await startServer()
      first.stop.push(await turn(server, on))

      while (!(await catchInSnapshot(server)));
      await server.stop("SIGKILL")
      server = await startServer()
      first.kill.push(await turn(server, on))
    }
  } finally {
    await server.stop()
    await models.close()
  }

  return [
    {
      what: `snapshots of a turn of four steps, ${FILES} files`,
      value: median(times.on) - median(times.off),
      baseline: ["git status", median(times.status)],
      aim: { times: 9 },
    },
    {
      what: "first turn after a kill",
      value: median(first.kill),
      baseline: ["after a clean stop", median(first.stop)],
      aim: { times: 1 },
    },
  ]
}
