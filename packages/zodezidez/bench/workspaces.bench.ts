// What a remote workspace costs, with both servers on this machine: a write through the proxy against a direct one, and
// catching up on a long history against replaying it within one process.

import type { SerializedEvent } from "@zodezidez/core/event"
import { type Bench, median, timed } from "@zodezidez/core/testing/bench"
import * as Event from "@zodezidez/schema/event"
import { AppRuntime } from "../src/app/runtime.ts"
import * as EventV2Bridge from "../src/event-v2-bridge.ts"
import * as InstanceStore from "../src/project/instance-store.ts"
import { REMOTE, startPair } from "../src/testing/workspaces.ts"

const ROUNDS = 200
const EVENTS = 10_000

const ok = async (asked: Promise<{ readonly status: number; readonly body: any }>) => {
  const { status, body } = await asked
  if (status >= 300) throw new Error(`${status} ${JSON.stringify(body)}`)
  return body
}

export const bench: Bench = async () => {
  const { here, plane, remote } = await startPair({ url: "http://127.0.0.1:1" })
  try {
    await ok(plane.ask("POST", "/experimental/workspace", { id: REMOTE, type: "box" }))
    const open = () => ok(plane.ask("POST", `/session?workspace=${REMOTE}`, {}))
    const rename = ({ ask }: typeof plane, id: string) => ok(ask("PATCH", `/session/${id}`, { title: "Renamed" }))

    const { id } = await open()
    const times = { proxied: [] as Array<number>, direct: [] as Array<number> }
    for (let round = 0; round < ROUNDS; round++) {
      times.direct.push(await timed(() => rename(remote, id)))
      times.proxied.push(await timed(() => rename(plane, id)))
    }
    const [proxied, direct] = [median(times.proxied), median(times.direct)]

    const long = await open()
    const rows: ReadonlyArray<SerializedEvent & { aggregate_id: string }> = await ok(
      remote.ask("POST", "/sync/history", {}),
    )
    const created = { ...rows.find((row) => row.aggregate_id === long.id)!, aggregateID: long.id }
    const events = Array.from({ length: EVENTS }, (_, index) => {
      return {
        id: Event.ID.create(),
        aggregateID: long.id,
        seq: index + 1,
        type: "session.updated.1",
        data: created.data,
      }
    })
    // Replayed events are not announced: the next write shows the gap, and its fence waits until that is filled.
    await ok(remote.ask("POST", "/sync/replay", { directory: "", events }))
    const caughtUp = await timed(() => rename(plane, long.id))

    await AppRuntime.runPromise(InstanceStore.use.load({ directory: here }))
    const replay = EventV2Bridge.Service.use((log) => log.replayAll([created, ...events], { publish: true }))
    const replayed = await timed(() => AppRuntime.runPromise(replay))

    return [
      { what: "workspace, a proxied PATCH", value: proxied, baseline: ["direct", direct], aim: { times: 4 } },
      {
        what: `workspace, catching up on ${EVENTS} events`,
        value: caughtUp,
        baseline: ["replay in one process", replayed],
        aim: { times: 2 },
      },
    ]
  } finally {
    await Promise.all([plane.stop(), remote.stop(), AppRuntime.dispose()])
  }
}
