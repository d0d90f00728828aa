// What the built-in sign-in plugins cost a project that has no credentials: its first list of providers, with and
// without them.

import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import { type ServerProcess, startServer } from "../src/testing/server-process.ts"

const PROJECTS = 31

const firstList = (server: ServerProcess) => {
  const directory = mkdtempSync(join(tmpdir(), "project-"))
  return timed(() => server.call(directory, "/config/providers"))
}

export const bench: Bench = async () => {
  const offline = { ZODEZIDEZ_DISABLE_MODELS_FETCH: "1" }
  const bare = await startServer({ ...offline, ZODEZIDEZ_DISABLE_DEFAULT_PLUGINS: "1" })
  const whole = await startServer(offline)
  const times = { bare: [] as number[], whole: [] as number[] }
  try {
    // In turns, so that a busy moment of the machine hits both alike.
    for (let project = 0; project < PROJECTS; project++) {
      times.bare.push(await firstList(bare))
      times.whole.push(await firstList(whole))
    }
  } finally {
    await Promise.all([bare.stop(), whole.stop()])
  }
  const what = "a project's first providers"
  return [{ what, value: median(times.whole), baseline: ["no plugins", median(times.bare)], aim: { more: 20 } }]
}
