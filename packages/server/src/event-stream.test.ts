import { setImmediate as turn } from "node:timers/promises"
import { expect, it } from "vitest"
import { EventStream, encode } from "./event-stream.ts"

it("with a capacity, takes a burst for a client that reads, and gives up one that does not", async () => {
  const open = () =>
    new EventStream({ opening: [], heartbeat: { every: 60_000, frame: () => encode({}) }, capacity: 4 })
  const [reading, stuck] = [open().resume(), open().on("error", () => {})]
  for (const burst of [10, 1]) {
    for (const stream of [reading, stuck]) for (let n = 0; n < burst; n++) stream.send(encode(n))
    await turn()
  }
  expect([reading.destroyed, stuck.destroyed]).toEqual([false, true])
  reading.destroy()
})
