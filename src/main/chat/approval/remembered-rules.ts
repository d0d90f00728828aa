// The rules that counted last in each project, kept with the app's own data. The project's file may be discarded, or stay
// behind on another branch, and that alone must never allow the agent more.
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { parseJson } from "../../util/json.ts"
import { oneOf, recordOf } from "../model/loose.ts"
import { type CountingRules, sources } from "./session-rules.ts"

const inTurn = createKeyedQueue()

export type RememberedRules = ReturnType<typeof createRememberedRules>

export function createRememberedRules(userData: string) {
  const file = join(userData, "project-rules.json")
  let stored: Promise<Map<string, unknown>> | undefined

  async function load() {
    const text = await unlessMissing(readFile(file, "utf8"))
    return new Map(Object.entries(recordOf(parseJson(text ?? "{}")) ?? {}))
  }

  const table = () =>
    (stored ??= load().catch((error) => {
      console.error("Не удалось прочитать режимы проектов", error)
      return new Map()
    }))

  return {
    async get(project: string): Promise<CountingRules | undefined> {
      const known = recordOf((await table()).get(project))
      const source = oneOf(known?.source, sources)
      return known && source && { permission: recordOf(known.permission), source, areServers: false }
    },

    /** Rules of the user's own for all projects are not the project's to keep. */
    async set(project: string, rules: CountingRules | undefined) {
      const kept = rules && rules.source !== "user" ? { permission: rules.permission, source: rules.source } : undefined
      const known = await table()
      if (JSON.stringify(known.get(project)) === JSON.stringify(kept)) return
      if (kept) known.set(project, kept)
      else known.delete(project)
      // The project's file still says what was chosen, so a full disk keeps nobody from working.
      await inTurn(file, () => writeAtomic(file, JSON.stringify(Object.fromEntries(known)), { mode: 0o600 })).catch(
        (error) => console.error("Не удалось запомнить режим проекта", error),
      )
    },
  }
}
