// Keeps one event stream for each page and project that asked for it, and connects again whenever it ends. README.md
// follows a frame from here to the page.
import { type WorkspaceTarget, workspaceRefKey } from "../../../bridge/records/workspace.ts"
import { request } from "../../server/request.ts"
import { EventStreamClosedError, readEventData } from "./event-stream.ts"
import { createIntake, type HandleFrame } from "./intake.ts"
import { RecentKeys } from "./recent-keys.ts"
import { type RelayNeeds, type Subscription, type SubscriptionRequest, send } from "./subscription.ts"
import { reconnectDelay, waitForAbortableDelay } from "./waits.ts"

const EVENT_STREAM_STABLE_CONNECTION_MS = 5000
const EXPECTED_EVENT_STREAM_CLOSE_MS = 5000
const EVENT_QUEUE_YIELD_INTERVAL = 100

export interface Relay {
  /** Returns at once. A page that is subscribed to the project already stays as it is. */
  subscribeEvents(request: SubscriptionRequest): void
  /** Without a project, all subscriptions of the page. */
  stopEventSubscription(pageID: number, workspace?: WorkspaceTarget): void
  stopEventSubscriptions(): void
  /** One clean end of the project's stream in the next seconds is no failure, and is followed by no delay. */
  expectEventStreamClose(workspace: WorkspaceTarget): void
}

/** Reads one connection to its end, which is always a failure. */
async function readConnection(subscription: Subscription, handleFrame: HandleFrame, onStable: () => void) {
  const { directory, signal } = subscription
  const server = await subscription.resolveServer()
  const response = await request(server, "/event", { query: { directory }, signal })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`Поток событий завершился со статусом ${response.status}`)
  }
  if (!response.body) throw new Error("Поток событий не содержит данных")
  const stability = setTimeout(onStable, EVENT_STREAM_STABLE_CONNECTION_MS)
  let handled = 0
  try {
    for await (const data of readEventData(response.body, signal, 0)) {
      if (signal.aborted) return
      await handleFrame(server, data).catch(() => console.error("Не удалось обработать событие потока"))
      // A burst must not starve the flush timer, the bridge or other streams.
      if (++handled % EVENT_QUEUE_YIELD_INTERVAL === 0) await waitForAbortableDelay(0, signal)
    }
  } finally {
    clearTimeout(stability)
  }
}

async function readEvents(subscription: Subscription, takeExpectedClose: () => boolean) {
  const { signal } = subscription
  const handleFrame = createIntake(subscription)
  let failures = 0
  while (!signal.aborted) {
    try {
      await readConnection(subscription, handleFrame, () => {
        failures = 0
      })
    } catch (error) {
      if (signal.aborted || (error instanceof EventStreamClosedError && takeExpectedClose())) continue
      console.error("Не удалось подключиться к потоку событий")
      await waitForAbortableDelay(reconnectDelay(++failures), signal)
    }
  }
}

export function createRelay(needs: RelayNeeds): Relay {
  const stops = new Map<string, () => void>()
  const expectedCloses = new RecentKeys(EXPECTED_EVENT_STREAM_CLOSE_MS)
  const subscriptionKey = (pageID: number, workspace: WorkspaceTarget) => `${pageID}:${workspaceRefKey(workspace)}`

  return {
    subscribeEvents(request) {
      const { page, workspace } = request
      const key = subscriptionKey(page.id, workspace)
      if (stops.has(key) || page.isDestroyed) return
      const controller = new AbortController()
      const { signal } = controller
      const stop = () => {
        dispose()
        stops.delete(key)
        controller.abort()
      }
      const dispose = page.onDestroyed(stop)
      stops.set(key, stop)
      const subscription: Subscription = {
        ...needs,
        ...request,
        signal,
        send: (event) => void (signal.aborted || send(page, event)),
      }
      void readEvents(subscription, () => expectedCloses.take(workspaceRefKey(workspace)))
    },

    stopEventSubscription(pageID, workspace) {
      if (workspace) return stops.get(subscriptionKey(pageID, workspace))?.()
      for (const [key, stop] of stops) if (key.startsWith(`${pageID}:`)) stop()
    },

    stopEventSubscriptions() {
      for (const stop of stops.values()) stop()
      expectedCloses.clear()
    },

    expectEventStreamClose: (workspace) => expectedCloses.add(workspaceRefKey(workspace)),
  }
}
