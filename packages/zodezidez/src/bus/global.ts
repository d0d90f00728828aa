// The one bus of the process. The streams that clients and other servers read are fed from it, whichever service graph
// an event comes from.
import { EventEmitter } from "node:events"
import { isPlainObject } from "@zodezidez/core/util/merge"
import * as Identifier from "../id/id.ts"

export interface Frame {
  readonly directory?: string | undefined
  readonly project?: string | undefined
  readonly workspace?: string | undefined
  /** A record gets an `id` when it is sent without one. */
  readonly payload: unknown
}

type Listener = (frame: Frame) => void

const emitter = new EventEmitter<{ event: [Frame] }>()
// One for each open stream.
emitter.setMaxListeners(0)

export const GlobalBus = {
  on(channel: "event", listener: Listener) {
    emitter.on(channel, listener)
  },
  off(channel: "event", listener: Listener) {
    emitter.off(channel, listener)
  },
  /** A listener that throws keeps the frame from those after it, and the sender gets the error. */
  emit(channel: "event", frame: Frame) {
    const { payload } = frame
    if (isPlainObject(payload) && !("id" in payload)) {
      const { syncEvent } = payload as { readonly syncEvent?: { readonly id?: string } }
      payload.id = syncEvent?.id ?? Identifier.ascending("event")
    }
    emitter.emit(channel, frame)
  },
}
