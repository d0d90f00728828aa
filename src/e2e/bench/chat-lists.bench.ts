// What the host and the bridge add to the agent server's own answers, for a page of 50 messages and for the overview
// of 1,000 chats. The aim is 1.5 times the bare requests.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { root } from "../../../scripts/build/paths.ts"
import { createSession } from "../../main/chat/client/sessions.ts"
import { requestJson, type ServerAddress } from "../../main/server/request.ts"
import type { App } from "../testing/app.ts"
import { startAppWithServer } from "../testing/scripted-app.ts"

/**
 * Each figure pairs two medians for the same data: Node asking the agent server directly with
 * `requestJson`, and the page asking through `veltoDesktop`. The agent server runs as a child
 * process and is filled before the app starts, so both sides read the same finished set of chats.
 * The app is then pointed at that server's port, and `compare` runs once for the messages and once
 * for the overview.
 */
const ROUNDS = 61

/** Answers the chat that has the messages. */
async function fill(server: ServerAddress, directory: string) {
  let sessionID = ""
  // Each turn overwrites the ID, so the last chat, `Чат 999`, is the one that gets the messages
  // and is answered.
  for (let chat = 0; chat < 1000; chat++) sessionID = await createSession(server, directory, `Чат ${chat}`, undefined)
  const parts = [{ type: "text", text: "Строка сообщения. ".repeat(100) }]
  const body = { noReply: true, model: { providerID: "p", modelID: "m" }, parts }
  for (let message = 0; message < 50; message++) {
    await requestJson(server, `/session/${sessionID}/message`, { method: "POST", body })
  }
  return sessionID
}

/** In turns, so that a busy moment of the machine hits both alike. */
async function compare(app: App, server: ServerAddress, paths: string[], method: string, argument?: object) {
  const [bare, bridged]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now()
    // The paths are asked for together, so the two requests of the overview cost about as much as
    // the slower one, not their sum.
    await Promise.all(paths.map((path) => requestJson(server, path)))
    bare.push(performance.now() - start)
    const call = { method, argument }
    // The clock runs inside the page, so Playwright's own trip isn't counted. Only a duration
    // comes back, since the page and Node count `performance.now()` from different origins.
    const time = await app.page.evaluate(async ({ method, argument }) => {
      const start = performance.now()
      await Reflect.get(veltoDesktop, method)(argument)
      return performance.now() - start
    }, call)
    bridged.push(time)
  }
  return {
    what: `bridge, ${method}`,
    value: median(bridged),
    baseline: ["bare requests", median(bare)],
    aim: { times: 1.5 },
  } as const
}

export const bench: Bench = async () => {
  const child = spawn(process.execPath, [join(root, "packages/zodezidez/src/main.ts")], {
    stdio: ["ignore", "pipe", "inherit"],
  })
  let app: App | undefined
  try {
    const { origin, port } = new URL(`${await once(child.stdout, "data")}`)
    const server = { url: origin, username: "", password: "" }
    const directory = temporaryFolder()
    const sessionID = await fill(server, directory)
    const chat = { workspace: { kind: "local", directory }, sessionID }
    const overview = ["/experimental/session?roots=true&archived=false&limit=1000", "/project"]
    app = await startAppWithServer(Number(port))
    return [
      await compare(app, server, [`/session/${sessionID}/message?limit=50`], "listMessages", chat),
      await compare(app, server, overview, "getChatOverview"),
    ]
  } finally {
    // `app` is still undefined when filling the server fails, and the child has to be ended even
    // then.
    await app?.close()
    child.kill()
  }
}
