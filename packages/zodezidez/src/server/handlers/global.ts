// Answers the routes for the whole server, whatever the project.
import { InstallationVersion } from "@zodezidez/core/installation/version"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Config from "../../config/config.ts"
import * as Installation from "../../installation/index.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import { disposeAllInstancesAndEmitGlobalDisposed } from "../disposal.ts"
import * as EventFeed from "../event-feed.ts"
import { GlobalApi } from "../groups/global.ts"
import { upgrade } from "./upgrade.ts"

export const globalHandlers = HttpApiBuilder.group(
  GlobalApi,
  "global",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const feed = yield* EventFeed.Service
    const installation = yield* Installation.Service
    const instances = yield* InstanceStore.Service
    // The scope in which the group is built, not that of a request. Work forked into it goes on
    // after the answer was sent.
    const scope = yield* Effect.scope
    return handlers
      .handleAll({
        health: Effect.fn("GlobalHttpApi.health")(function* () {
          return { healthy: true, version: InstallationVersion } as const
        }),
        event: Effect.fn("GlobalHttpApi.event")(() => feed.global),
        configGet: Effect.fn("GlobalHttpApi.configGet")(() => config.getGlobal()),
        configUpdate: Effect.fn("GlobalHttpApi.configUpdate")(function* ({ payload }) {
          // The handler as a whole can't be interrupted. A client that leaves after the update
          // could otherwise keep the disposal from starting, and instances would go on with the
          // old configuration.
          const { info, changed } = yield* config.updateGlobal(payload)
          // An update that changes nothing leaves the running instances alone. Otherwise they are
          // disposed in the background while the caller already gets its answer, and as nobody
          // waits for that work, its errors are swallowed.
          if (changed) {
            yield* Effect.forkIn(disposeAllInstancesAndEmitGlobalDisposed(instances, { swallowErrors: true }), scope)
          }
          return info
        }, Effect.uninterruptible),
        dispose: Effect.fn("GlobalHttpApi.dispose")(function* () {
          // First, so that an instance which boots meanwhile already reads the files as they are now.
          yield* config.invalidate()
          // Here the caller does wait, and errors are not swallowed: true means that the disposal
          // has run.
          yield* disposeAllInstancesAndEmitGlobalDisposed(instances)
          return true
        }),
      })
      .handleRaw(
        "upgrade",
        Effect.fn("GlobalHttpApi.upgradeRaw")(function* ({ request }) {
          // `upgrade` gets the body as plain text and not as a decoded payload. A body that can't
          // be read is a defect.
          return yield* upgrade(installation, yield* Effect.orDie(request.text))
        }),
      )
  }),
)
