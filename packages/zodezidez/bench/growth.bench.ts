// What many turns of one chat leave behind: in the database, and in the server's memory.

import { execFileSync } from "node:child_process"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import type { Bench } from "@zodezidez/core/testing/bench"
import { folder } from "../src/testing/folder.ts"
import { project, startModel, startServer } from "../src/testing/server-process.ts"

/** After so many turns the database is weighed, and the memory for the first time. */
const EARLY = 30
/**
 * Counted from the start of the session, not from `EARLY`: the second `talk` adds 270 turns to the
 * first 30.
 */
const TURNS = 300

/**
 * Counts whole pages, including free ones: 100 pages of 4096 bytes give 409,600. `using` closes
 * the connection on return, so none stays open beside the server's while turns run.
 */
const storedBytes = (file: string) => {
  using database = new DatabaseSync(file, { readOnly: true })
  const query = "SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size"
  return Number(database.prepare(query).get()!.bytes)
}
/**
 * `ps` prints kibibytes, so 204800 becomes 200. `Number` ignores the padding and line break around
 * the figure.
 */
const residentMegabytes = (pid: number) => Number(execFileSync("ps", ["-o", "rss=", "-p", `${pid}`])) / 1024

export const bench: Bench = async () => {
  const models = await startModel()
  const lines = Array.from({ length: 500 }, (_, n) => `export const value${n} = "some words here"\n`)
  const directory = project(models, { "a.ts": `// turn 0.\n${lines.join("")}` })
  const database = join(folder(), "bench.db")
  const server = await startServer({ ZODEZIDEZ_DB: database })

  let turn = 0
  // `until` is a total, because `turn` lives outside and carries on between calls. The file's
  // first line holds the same count, and each edit has to find what the last one wrote.
  const talk = async (id: string, until: number) => {
    while (turn < until) {
      // Properties are evaluated in order, so `oldString` reads the count before `++turn` raises
      // it: the first round replaces "turn 0." with "turn 1.".
      const input = { filePath: join(directory, "a.ts"), oldString: `turn ${turn}.`, newString: `turn ${++turn}.` }
      const command = [{ tool: "bash", input: { command: "wc -l a.ts", description: "Count" } }]
      // Three answers for one prompt: the edit, the command, then plain text that ends the turn.
      models.script([{ tool: "edit", input }], command, [{ text: "Done." }])
      await server.say(directory, id, "Change a line")
    }
    // The last turn is still being summed up.
    await sleep(1000)
  }

  try {
    const { id } = await server.call(directory, "/session", {})
    // Taken once the session exists, so the schema and the session's own row aren't charged to the
    // turns.
    const empty = storedBytes(database)
    await talk(id, EARLY)
    const stored = (storedBytes(database) - empty) / EARLY
    const early = residentMegabytes(server.pid)
    // The messages as the API gives them, per turn, to set against what the database stores. They
    // are read before the second `talk`, so both figures cover the same 30 turns.
    const messages = JSON.stringify(await server.call(directory, `/session/${id}/message`)).length / EARLY
    await talk(id, TURNS)
    const late = residentMegabytes(server.pid)
    return [
      {
        what: "stored for a turn with an edit and a command",
        value: stored,
        unit: "B",
        baseline: ["its messages", messages],
        aim: { times: 3 },
      },
      {
        what: `server's memory after turn ${TURNS}`,
        value: late,
        unit: "MB",
        baseline: [`after turn ${EARLY}`, early],
        aim: { times: 1.2 },
      },
    ]
  } finally {
    await server.stop()
    await models.close()
  }
}
