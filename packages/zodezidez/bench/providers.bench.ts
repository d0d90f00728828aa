// What the built-in sign-in plugins cost a project that has no credentials: its first list of providers, with and
// without them.
import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { median } from "@zodezidez/core/testing/median"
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

export const bench = async () => {
  const [bare, whole] = [await firstList({ ZODEZIDEZ_DISABLE_DEFAULT_PLUGINS: "1" }), await firstList({})]
  return [
    `a project's first providers: ${whole.toFixed(0)} ms; without the plugins: ${bare.toFixed(0)} ms (aim: 20 more)`,
  ]
}
