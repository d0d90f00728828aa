// Ends project instances on behalf of clients. The next request for a directory boots a fresh one, which reads its
// configuration anew.
import * as ServerEvent from "@zodezidez/schema/server-event"
import { Effect } from "effect"
import { GlobalBus } from "../bus/global.ts"
import type * as InstanceLocation from "../effect/instance-location.ts"
import * as InstanceState from "../effect/instance-state.ts"
import type * as InstanceStore from "../project/instance-store.ts"
import { WorkspaceRouteContext } from "./middleware/workspace-routing.ts"

/**
 * Runs once the answer has gone out, which is when the request's scope closes. The location ends before that: the client's
 * next request must not meet the old one, which knows no folder or file that was made since.
 */
const afterAnswer = Effect.fnUntraced(function* (location: InstanceLocation.Interface, disposal: Effect.Effect<void>) {
  const logged = Effect.catchCause((cause) => Effect.logWarning("instance disposal failed", cause))
  yield* Effect.addFinalizer(() => logged(disposal))
  // An instance goes by the real path, a location by the one that the client writes.
  const directories = new Set([yield* InstanceState.directory, (yield* WorkspaceRouteContext).directory])
  for (const directory of directories) yield* logged(location.invalidate(directory))
}, Effect.uninterruptible)

export const markInstanceForDisposal = (store: InstanceStore.Interface, location: InstanceLocation.Interface) =>
  Effect.flatMap(InstanceState.context, (instance) => afterAnswer(location, store.dispose(instance)))

/** For changes of what an instance reads when it boots: the next one may have booted just before the change. */
export const markDirectoryForDisposal = (store: InstanceStore.Interface, location: InstanceLocation.Interface) =>
  Effect.flatMap(InstanceState.directory, (directory) => afterAnswer(location, store.disposeDirectory(directory)))

/** Unlike a disposal it ends before the answer goes out: the client's next request finds the new instance. */
export const markInstanceForReload = (store: InstanceStore.Interface, next: InstanceStore.LoadInput) =>
  Effect.asVoid(Effect.uninterruptible(store.reload(next)))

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
