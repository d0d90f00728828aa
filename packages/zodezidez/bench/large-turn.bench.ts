// What it costs to record a turn that has changed very many files: an agent that installs packages and then edits a few
// lines, in a project whose Git doesn't ignore the packages, and in one whose Git does.

import { readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Worker } from "node:worker_threads"
import type { Bench } from "@zodezidez/core/testing/bench"
import { folder } from "../src/testing/folder.ts"
import { project, type ServerProcess, startModel, startServer } from "../src/testing/server-process.ts"

const FILES = 20_000
const EDITS = 4
const ROUNDS = 3
const allowed = { permission: { external_directory: "allow" } }

/** Asks all the time, and tells the longest that an answer took. A thread of its own, which nothing here can delay. */
const startAsking = (url: URL) => {
  const worker = new Worker(
    `const { parentPort, workerData } = require("node:worker_threads")
     let [longest, isOver] = [0, false]
     parentPort.on("message", () => { isOver = true })
     const ask = async () => {
       while (!isOver) {
         const start = performance.now()
         await (await fetch(workerData)).text()
         longest = Math.max(longest, performance.now() - start)
         await new Promise((resolve) => setTimeout(resolve, 20))
       }
       parentPort.postMessage(longest)
       parentPort.close()
     }
     ask()`,
    { eval: true, workerData: new URL("/global/health", url).href },
  )
  return () =>
    new Promise<number>((resolve) => {
      worker.once("message", resolve)
      worker.postMessage("stop")
    })
}

/** Milliseconds of all its threads, without those of its children: Git's work doesn't count. */
const ownTime = (pid: number) => {
  const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]!.split(" ")
  return (Number(fields[11]) + Number(fields[12])) * 10
}

/** Then the server only seems to have nothing to do. */
const awaitsGit = (pid: number) => {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").trim().split(" ")
  return children.some((child) => {
    try {
      return readFileSync(`/proc/${child}/comm`, "utf8") === "git\n"
    } catch {
      // It has just ended.
      return false
    }
  })
}

/** Until the server has nothing left to do for the turn. */
const settle = async ({ pid }: ServerProcess) => {
  for (let idle = 0, last = ownTime(pid); idle < 10; ) {
    await sleep(200)
    const now = ownTime(pid)
    idle = now - last <= 20 && !awaitsGit(pid) ? idle + 1 : 0
    last = now
  }
}

export const bench: Bench = async () => {
  if (process.platform !== "linux") return "only Linux tells a process's own time apart from its children's"
  const packages = folder(
    Object.fromEntries(
      Array.from({ length: FILES }, (_, n) => [
        `p${n % 200}/lib/d${Math.floor(n / 200) % 10}/file${n}.js`,
        `exports.value${n} = "some words of a package"\n`.repeat(60),
      ]),
    ),
  )
  const models = await startModel()
  const server = await startServer()

  /** The server's answers to who asks all the time are work too, and the more of it the longer Git takes. */
  const play = async (ignored: string, isAsked = false) => {
    const directory = project(models, { "a.ts": "// edit 0.\n", ".gitignore": ignored }, allowed)
    const { id } = await server.call(directory, "/session", {})
    const run = (command: string) => [{ tool: "bash", input: { command, description: "Install" } }]
    const edit = (n: number) => {
      const input = { filePath: join(directory, "a.ts"), oldString: `edit ${n}.`, newString: `edit ${n + 1}.` }
      return [{ tool: "edit", input }]
    }
    // The project's services start, and its files are recorded for the first time.
    models.script(run("true"), [{ text: "Done." }])
    await server.say(directory, id, "Begin")
    await settle(server)

    models.script(
      run(`mkdir node_modules && cp -r ${packages}/. node_modules`),
      ...Array.from({ length: EDITS }, (_, n) => edit(n)),
      [{ text: "Done." }],
    )
    const stopAsking = isAsked ? startAsking(server.url) : () => 0
    const start = ownTime(server.pid)
    await server.say(directory, id, "Install the packages and use them")
    await settle(server)
    const time = ownTime(server.pid) - start
    const silence = await stopAsking()
    const page = await (await server.request(`/session/${id}/message?limit=50&directory=${directory}`)).text()
    return { time, silence, page: Buffer.byteLength(page) / 2 ** 20 }
  }

  const times = { seen: [] as number[], ignored: [] as number[] }
  let [silence, page] = [0, 0]
  try {
    await play("node_modules\n")
    for (let round = 0; round < ROUNDS; round++) {
      times.ignored.push((await play("node_modules\n")).time)
      const seen = await play("")
      times.seen.push(seen.time)
      page = Math.max(page, seen.page)
    }
    silence = (await play("", true)).silence
  } finally {
    await server.stop()
    await models.close()
  }
  const least = (values: ReadonlyArray<number>) => Math.min(...values)
  return [
    {
      what: `server's own work for a turn with ${FILES} new files`,
      value: least(times.seen),
      baseline: ["Git ignores them", least(times.ignored)],
      aim: { times: 2 },
    },
    { what: `longest silence in a turn with ${FILES} new files`, value: silence, aim: { most: 1000 } },
    { what: `page of history with ${FILES} new files`, value: page, unit: "MB", aim: { most: 16 } },
  ]
}
