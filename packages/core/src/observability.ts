// Logging and tracing as every runtime of the server includes them.
import { Effect, Layer, Logger, References } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as Logging from "./observability/logging.ts"
import * as Otlp from "./observability/otlp.ts"

/**
 * Deferred with `Effect.sync`, so the log level and the choice of loggers are read when the layer
 * is built, not on import.
 */
const logging = Layer.unwrap(
  Effect.sync(() =>
    Layer.merge(
      Logger.layer([...Logging.loggers(), ...Otlp.loggers()]),
      Layer.succeed(References.MinimumLogLevel, Logging.minimumLogLevel()),
    ),
  ),
)

/**
 * Whether spans are exported is already settled when otlp.ts loads.
 */
export const layer = Layer.merge(logging, Otlp.tracingLayer)

export const node = makeGlobalNode({ name: "observability", layer, deps: [] })
