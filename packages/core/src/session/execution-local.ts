// Drains sessions in this process, each with the services of its own location.
import { Cause, Effect, Layer } from "effect"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as LocationServiceMap from "../location-service-map.ts"
import { Service } from "./execution.ts"
import * as SessionRunCoordinator from "./run-coordinator.ts"
import * as SessionRunner from "./runner.ts"
import type { ID } from "./schema.ts"
import * as SessionStore from "./store.ts"

/**
 * Builds the execution service around a run coordinator, which gets a single function, `drain`,
 * for the work on a session. A drain loads the session, finds the place that serves it, and runs
 * the runner there with the services of that location.
 */
const make = Effect.gen(function* () {
  const store = yield* SessionStore.Service
  const locations = yield* LocationServiceMap.Service

  const drain = Effect.fnUntraced(function* (sessionID: ID, force: boolean) {
    const session = (yield* store.get(sessionID)) ?? (yield* Effect.die(new Error(`Session not found: ${sessionID}`)))
    // A missing session or place is a defect, so neither shows in the error type of a drain. Both
    // arise before the logging below is attached.
    const place =
      (yield* store.place(session)) ??
      (yield* Effect.die(new Error("The workspace of the session is not served by this API")))
    // The layer is provided inside the logging, so a location that fails to build is logged too.
    // Causes that hold only interrupts are left out.
    yield* SessionRunner.Service.use((runner) => runner.run({ sessionID, force })).pipe(
      Effect.provide(Layer.orDie(locations.get(place))),
      Effect.tapCauseIf(
        (cause) => !Cause.hasInterruptsOnly(cause),
        (cause) => Effect.annotateLogs(Effect.logError("Failed to drain Session", cause), { sessionID }),
      ),
    )
  })

  const { run: resume, ...rest } = yield* SessionRunCoordinator.make({ drain })
  return Service.of({ ...rest, resume })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [SessionStore.node, LocationServiceMap.node] })
