// One bridge listener for run events, shared by every consumer in the page.
import type { RunEvent } from "../../bridge/records/run-event.ts"
import { desktopApi } from "./desktop-api.ts"

type Handler = (event: RunEvent) => void

const handlers = new Set<Handler>()
let detach: (() => void) | undefined

/** Handlers get each event in the order in which they registered. Answers the function that unregisters. */
export function runEventFanout(handler: Handler): () => void {
  handlers.add(handler)
  detach ??= desktopApi.onRunEvent((event) => {
    for (const each of [...handlers]) each(event)
  })
  return () => {
    handlers.delete(handler)
    if (handlers.size > 0) return
    detach?.()
    detach = undefined
  }
}
