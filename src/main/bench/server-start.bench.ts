// The check whether the builds are stale; the bundled server's start against the same server from source; and what the
// supervisor adds to that when the page asks for a ready server.

import { type ChildProcess, fork, spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { ensureBuilt } from "../../../scripts/build/index.ts"
import { root } from "../../../scripts/build/paths.ts"
import { createLocalServer } from "../server/local-server.ts"
import { getUserShell, loadShellEnv } from "../server/login-shell.ts"
import { SERVER_USERNAME } from "../server/protocol.ts"
import { healthCheck } from "../server/request.ts"
import { testNeeds } from "../server/testing/needs.ts"

const rounds = 7

/** Does what is measured, and may answer how to clean up after it. */
type Task = () => Promise<(() => Promise<unknown>) | undefined>

const whenHealthy = async (child: ChildProcess, url: string) => {
  if (!(await healthCheck({ url, username: SERVER_USERNAME, password: "p" })))
    throw new Error("The server is not healthy")
  return () => Promise.all([once(child, "exit"), child.kill()])
}

export const bench: Bench = async () => {
  const { server } = await ensureBuilt()
  const tasks = {
    check: () => ensureBuilt().then(() => undefined),
    shell: () => loadShellEnv(getUserShell()).then(() => undefined),
    async source() {
      const child = spawn(process.execPath, [join(root, "packages/zodezidez/src/main.ts")])
      return whenHealthy(child, new URL(`${await once(child.stdout, "data")}`).origin)
    },
    async bundled() {
      const child = fork(join(server, "sidecar.js"), { stdio: "ignore" })
      child.send({ type: "start", hostname: "127.0.0.1", port: 0, password: "p", veltoToken: "", modelLimits: [] })
      const [{ port }] = await once(child, "message")
      return whenHealthy(child, `http://127.0.0.1:${port}`)
    },
    async supervised() {
      const local = createLocalServer(testNeeds(server).needs)
      await local.ensureLocalServer()
      return local.stopServer
    },
  } satisfies Record<string, Task>

  // In turns, so that a busy moment of the machine hits all alike.
  const times = new Map(Object.keys(tasks).map((name) => [name, [] as number[]]))
  for (let round = 0; round < rounds; round++) {
    for (const [name, task] of Object.entries(tasks)) {
      const begin = performance.now()
      const cleanUp = await task()
      times.get(name)!.push(performance.now() - begin)
      await cleanUp?.()
    }
  }
  const ms = (name: keyof typeof tasks) => Math.round(median(times.get(name)!))
  const [source, bundled, supervised, shell] = [ms("source"), ms("bundled"), ms("supervised"), ms("shell")]
  return [
    { what: "staleness check of the builds", value: ms("check"), aim: { most: 100 } },
    {
      what: "bundled server to its first answer",
      value: bundled,
      baseline: ["from source", source],
      aim: { times: 0.5 },
    },
    {
      what: "server:ensure-ready from cold",
      value: supervised,
      baseline: ["login shell and server alone", shell + bundled],
      aim: { more: 150 },
    },
  ]
}
