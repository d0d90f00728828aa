// Our own model gateway: how to connect to it, and its free models for those who have not.
import { Effect, Stream } from "effect"
import * as Event from "../../event.ts"
import * as Integration from "../../integration.ts"
import * as Provider from "../../provider.ts"
import { define } from "../define.ts"
import { device, integrationID } from "./console-sign-in.ts"

export const ZodezidezPlugin = define({
  id: "zodezidez",
  effect: Effect.fnUntraced(function* (host) {
    const events = yield* Event.Service
    const reload = Effect.catchDefect(host.catalog.reload(), (error) =>
      Effect.logError("failed to apply the gateway's connection", { error }),
    )
    // Before the connection is read for the first time, so that no sign-in falls between the two.
    yield* events.subscribe(Integration.Event.ConnectionUpdated).pipe(
      Stream.filter(({ data }) => data.integrationID === integrationID),
      Stream.runForEach(() => reload),
      Effect.forkScoped({ startImmediately: true }),
    )

    yield* host.integration.transform((draft) => {
      draft.update(integrationID, (integration) => {
        integration.name = "ZodezIdez"
      })
      draft.method.update(device)
      draft.method.update({ integrationID, method: { type: "key", label: "API key (service account)" } })
    })

    yield* host.catalog.transform(
      Effect.fnUntraced(function* (draft) {
        const record = draft.provider.get(Provider.ID.zodezidez)
        if (!record || process.env.ZODEZIDEZ_API_KEY || record.provider.request.body.apiKey) return
        if (yield* host.integration.connection.active(integrationID)) return
        record.provider.request.body.apiKey = "public"
        for (const model of record.models.values()) {
          if (model.cost.some(({ input }) => input > 0)) model.enabled = false
        }
      }),
    )
  }),
})
