// What the built-in sign-in plugins cost a project that has no credentials: its first list of providers, with and
// without them.

import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { startServer } from "../src/testing/server-process.ts"

const PROJECTS = 9

const firstList = async (environment: NodeJS.ProcessEnv) => {
  const server = await startServer({ ZODEZIDEZ_DISABLE_MODELS_FETCH: "1", ...environment })
  const times = []
  for (let project = 0; project < PROJECTS; project++) {
    const directory = mkdtempSync(join(tmpdir(), "project-"))
    const begin = performance.now()
    await server.call(directory, "/config/providers")
    times.push(performance.now() - begin)
  }
  await server.stop()
  return median(times)
}

export const bench: Bench = async () => {
  const [bare, whole] = [await firstList({ ZODEZIDEZ_DISABLE_DEFAULT_PLUGINS: "1" }), await firstList({})]
  return [{ what: "a project's first providers", value: whole, baseline: ["no plugins", bare], aim: { more: 20 } }]
}
