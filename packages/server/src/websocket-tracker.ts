// Says goodbye to every open WebSocket when the listener is closed by force.
import { Context, Effect, Layer } from "effect"
import { CloseEvent } from "effect/socket/Socket"

/** Sends the close frame of one socket. */
export type CloseAction = Effect.Effect<unknown, unknown>

export interface Interface {
  /** False once the listener is closing. */
  readonly add: (close: CloseAction) => boolean
  readonly remove: (close: CloseAction) => void
  readonly closeAll: Effect.Effect<void>
}

/** Absent for requests that come from within the process. */
export const WebSocketTracker = Context.Reference<Interface | undefined>("@zodezidez/HttpApiWebSocketTracker", {
  defaultValue: () => undefined,
})

export const SERVER_CLOSING_EVENT = () => new CloseEvent(1001, "server closing")

export const layer = Layer.sync(WebSocketTracker, () => {
  const actions = new Set<CloseAction>()
  let closing = false
  return {
    add: (close) => !closing && !!actions.add(close),
    remove: (close) => actions.delete(close),
    closeAll: Effect.suspend(() => {
      closing = true
      const all = [...actions]
      actions.clear()
      const bounded = all.map((close) => Effect.ignoreCause(Effect.timeout(close, "1 second")))
      return Effect.all(bounded, { concurrency: "unbounded", discard: true })
    }),
  }
})

/**
 * To be called by whoever accepts a WebSocket, in the scope in which it lives. False means that the server is closing:
 * send `SERVER_CLOSING_EVENT` and end.
 */
export const register = Effect.fnUntraced(function* (close: CloseAction) {
  const tracker = yield* WebSocketTracker
  if (!tracker) return true
  if (!tracker.add(close)) return false
  yield* Effect.addFinalizer(() => Effect.sync(() => tracker.remove(close)))
  return true
})
