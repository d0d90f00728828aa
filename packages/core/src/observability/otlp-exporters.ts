// The exporters themselves, apart from their settings: only a process that exports loads this module.
import { ConfigProvider, Effect, Layer, Tracer } from "effect"
import { FetchHttpClient } from "effect/http"
import { OtlpExporter, OtlpLogger, OtlpSerialization, OtlpTracer } from "effect/observability"

type Options = Parameters<typeof OtlpLogger.make>[0] & Parameters<typeof OtlpTracer.make>[0]

const transport = Layer.mergeAll(
  OtlpSerialization.layerJson,
  FetchHttpClient.layer,
  OtlpExporter.layerFlusher,
  // The settings are complete: the exporters must not read the environment by rules of their own.
  ConfigProvider.layer(ConfigProvider.fromUnknown({})),
)

export const logger = (options: Options) => Effect.provide(OtlpLogger.make(options), transport)

export const tracer = (options: Options) =>
  Layer.effect(Tracer.Tracer, OtlpTracer.make(options)).pipe(Layer.provide(transport))
