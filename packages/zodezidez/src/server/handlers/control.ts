// Answers the routes for the credentials of model providers and the clients' log lines.
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Auth from "../../auth/index.ts"
import { ControlApi } from "../groups/control.ts"

const write = { debug: Effect.logDebug, info: Effect.logInfo, warn: Effect.logWarning, error: Effect.logError }

export const controlHandlers = HttpApiBuilder.group(ControlApi, "control", (handlers) =>
  Effect.map(Auth.Service, (auth) =>
    handlers.handleAll({
      // Instances that run keep the providers that they have; those that boot from now on see the change.
      authSet: Effect.fn("ControlHttpApi.authSet")(function* ({ params, payload }) {
        yield* Effect.orDie(auth.set(params.providerID, payload))
        return true
      }),
      authRemove: Effect.fn("ControlHttpApi.authRemove")(function* ({ params }) {
        yield* Effect.orDie(auth.remove(params.providerID))
        return true
      }),
      log: Effect.fn("ControlHttpApi.log")(function* ({ payload: { level, message, extra = {} } }) {
        yield* Effect.annotateLogs(write[level](message), extra)
        return true
      }),
    }),
  ),
)
