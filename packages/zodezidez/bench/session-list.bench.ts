// What the list of all sessions costs over HTTP, against the bare statement with `JSON.stringify`.

import { get } from "node:http"
import { DatabaseSync } from "node:sqlite"
import { buffer } from "node:stream/consumers"
import * as Database from "@zodezidez/core/database"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import * as Server from "../src/server/server.ts"
import { folder } from "../src/testing/folder.ts"

const ROUNDS = 100
const SESSIONS = 1000

const fill = (db: DatabaseSync, directory: string) => {
  const insert = db.prepare(
    `INSERT INTO session (id, project_id, slug, directory, title, version, agent, model, time_created, time_updated)
      VALUES (?, 'global', 'brave-otter', ?, ?, 'local', 'build', '{"id":"m","providerID":"p"}', 1, ?)`,
  )
  db.exec("BEGIN")
  for (let n = 1; n <= SESSIONS; n++) insert.run(`ses_listed${n}`, directory, `The title of session ${n}`, n)
  db.exec("COMMIT")
}

export const bench: Bench = async () => {
  const directory = folder()
  const listener = await Server.listen({ hostname: "127.0.0.1", port: 0 })
  const url = new URL(
    `/experimental/session?${new URLSearchParams({ directory, limit: String(SESSIONS) })}`,
    listener.url,
  )
  const request = () =>
    new Promise<Buffer>((resolve, reject) => get(url, (answer) => resolve(buffer(answer))).on("error", reject))
  const db = new DatabaseSync(Database.path())
  try {
    // The first request records the project.
    await request()
    fill(db, directory)
    const { length } = JSON.parse((await request()).toString())
    const bare = db.prepare(
      "SELECT * FROM session WHERE directory = ? AND time_archived IS NULL ORDER BY time_updated DESC, id DESC LIMIT ?",
    )
    const times = { route: [] as Array<number>, bare: [] as Array<number> }
    for (let round = 0; round < ROUNDS; round++) {
      times.route.push(await timed(request))
      times.bare.push(await timed(() => JSON.stringify(bare.all(directory, SESSIONS))))
    }
    const baseline = ["bare statement", median(times.bare)] as const
    return [{ what: `${length} sessions over HTTP`, value: median(times.route), baseline, aim: { times: 2 } }]
  } finally {
    db.close()
    await listener.stop(true)
  }
}
