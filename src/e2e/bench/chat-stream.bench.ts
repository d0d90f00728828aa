// How long a delta takes from the server's frame to the page's callback, with one chat and with twenty streaming. The
// aim is 16 ms and a bridge trip at the 99th percentile, with nothing lost.

import { setTimeout as sleep } from "node:timers/promises"
import { type Bench, type Figure, percentile } from "@zodezidez/core/testing/bench"
import { deltaFrame } from "../../main/chat/testing/scripted-server.ts"
import { startScriptedApp } from "../testing/scripted-app.ts"

const DELTAS_OF_A_CHAT = 400
const PAUSE_MS = 10

export const bench: Bench = async () => {
  const { app, server, workspace, close } = await startScriptedApp()
  try {
    // Each delta carries the time at which it left, by the clock that both processes share.
    const delays = await app.page.evaluateHandle(async (workspace) => {
      const delays: number[] = []
      await new Promise<void>((connected) => {
        veltoDesktop.onRunEvent((event) => {
          if (event.type === "event-stream-connected") connected()
          if (event.type !== "assistant-delta") return
          for (const sent of event.delta.trim().split(" ")) delays.push(Date.now() - Number(sent))
        })
        void veltoDesktop.subscribeEvents(workspace)
      })
      return delays
    }, workspace)

    const trips = await app.page.evaluate(async () => {
      const trips: number[] = []
      for (let round = 0; round < 200; round++) {
        const start = performance.now()
        await veltoDesktop.getPlatform()
        trips.push(performance.now() - start)
      }
      return trips
    })
    const baseline = ["a bridge trip", percentile(trips, 0.99)] as const
    const figures: Figure[] = []

    for (const chats of [1, 20]) {
      for (let round = 0; round < DELTAS_OF_A_CHAT; round++) {
        for (let chat = 0; chat < chats; chat++) server.emit(deltaFrame(`ses_${chat}`, `${Date.now()} `))
        await sleep(PAUSE_MS)
      }
      await sleep(1000)
      const seen = await delays.evaluate((values) => values.splice(0))
      const lost = chats * DELTAS_OF_A_CHAT - seen.length
      if (lost !== 0) throw new Error(`${lost} deltas were lost`)
      const what = `a delta to the page, ${chats} streaming, 99 %`
      figures.push({ what, value: percentile(seen, 0.99), baseline, aim: { more: 16 } })
    }
    return figures
  } finally {
    await close()
  }
}
