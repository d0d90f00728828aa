// Ends project instances on behalf of clients. The next request for a directory boots a fresh one, which reads its
// configuration anew.
import * as ServerEvent from "@zodezidez/schema/server-event"
import { Effect } from "effect"
import { GlobalBus } from "../bus/global.ts"
import * as InstanceState from "../effect/instance-state.ts"
import type * as InstanceStore from "../project/instance-store.ts"

/** Disposes the current instance once the answer has gone out, which is when the request's scope closes. */
export const markInstanceForDisposal = Effect.fnUntraced(function* (store: InstanceStore.Interface) {
  const disposal = store.dispose(yield* InstanceState.context)
  yield* Effect.addFinalizer(() =>
    Effect.catchCause(disposal, (cause) => Effect.logWarning("instance disposal failed", cause)),
  )
})

/** Goes on to its end whatever becomes of the one who asked. */
export const disposeAllInstancesAndEmitGlobalDisposed = Effect.fn("Server.disposeAllInstancesAndEmitGlobalDisposed")(
  function* (store: InstanceStore.Interface, options: { readonly swallowErrors?: boolean } = {}) {
    const disposal = store.disposeAll()
    yield* options.swallowErrors
      ? Effect.catchCause(disposal, (cause) => Effect.logWarning("global disposal failed", cause))
      : disposal
    GlobalBus.emit("event", { directory: "global", payload: { type: ServerEvent.Disposed.type, properties: {} } })
  },
  Effect.uninterruptible,
)
