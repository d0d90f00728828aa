// Answers the routes for a project's configuration and the model providers that it sets up.
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Config from "../../config/config.ts"
import * as InstanceLocation from "../../effect/instance-location.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import { listConnected } from "../../provider/listing.ts"
import * as Provider from "../../provider/provider.ts"
import { markDirectoryForDisposal } from "../disposal.ts"
import { ConfigApi } from "../groups/config.ts"

export const configHandlers = HttpApiBuilder.group(
  ConfigApi,
  "config",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const instances = yield* InstanceStore.Service
    const location = yield* InstanceLocation.Service
    const provider = yield* Provider.Service
    return handlers.handleAll({
      get: Effect.fn("ConfigHttpApi.get")(() => config.get()),
      update: Effect.fn("ConfigHttpApi.update")(function* ({ payload }) {
        // The file is written before the directory is marked, so an instance that replaces the old
        // one reads the new settings. The pair is uninterruptible: a client that hangs up between
        // the two steps would otherwise leave a changed file beside an instance that still runs on
        // the old one.
        yield* config.update(payload)
        yield* markDirectoryForDisposal(instances, location)
        // Answers with the patch as it was sent, not with the merged configuration.
        return payload
      }, Effect.uninterruptible),
      providers: Effect.fn("ConfigHttpApi.providers")(() => Effect.map(provider.list(), listConnected)),
    })
  }),
)
