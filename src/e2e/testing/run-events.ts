// Records the run events that reach the real page, for tests of what the host pushes.
import { expect } from "vitest"
import type { RunEvent, RunEventOf } from "../../bridge/records/run-event.ts"
import type { WorkspaceTarget } from "../../bridge/records/workspace.ts"
import type { App } from "./app.ts"
import { bridgeOf } from "./signed-in.ts"

export type RunEvents = Awaited<ReturnType<typeof recordRunEvents>>

/** A word for an event: its text, its status or else its type. */
export const wordFor = (event: RunEvent) =>
  event.type === "assistant-delta" ? event.delta : event.type === "session-status" ? event.status : event.type

export async function recordRunEvents(app: App) {
  const recorded = await app.page.evaluateHandle(() => {
    const events: RunEvent[] = []
    veltoDesktop.onRunEvent((event) => events.push(event))
    return events
  })
  const all = () => recorded.jsonValue() as Promise<RunEvent[]>
  const ofChat = async (sessionID: string) =>
    (await all()).filter((event) => "sessionID" in event && event.sessionID === sessionID)

  /** The first event of the type that has these fields, now or once it has come. */
  async function until<Type extends RunEvent["type"]>(type: Type, fields: object = {}) {
    const wanted = expect.objectContaining({ type, ...fields })
    await expect.poll(all).toContainEqual(wanted)
    return (await all()).find((event) => wanted.asymmetricMatch(event)) as RunEventOf<Type>
  }

  return {
    all,
    ofChat,
    until,
    clear: () => recorded.evaluate((events) => void events.splice(0)),
    async subscribe(workspace: WorkspaceTarget) {
      await bridgeOf(app).subscribeEvents(workspace)
      await until("event-stream-connected", { workspace })
    },
  }
}
