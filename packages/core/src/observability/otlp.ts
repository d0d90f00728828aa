// Export of log records and spans to an OpenTelemetry collector, on when its address is set.
import { Effect, Layer } from "effect"
import { Flag } from "../flag/flag.ts"
import { InstallationChannel, InstallationVersion } from "../installation/version.ts"
import { runID } from "./shared.ts"

const endpoint = Flag.OTEL_EXPORTER_OTLP_ENDPOINT
const exporters = endpoint ? await import("./otlp-exporters.ts") : undefined

const split = (entry: string): [string, string] => {
  const at = entry.indexOf("=")
  return at < 0 ? [entry, ""] : [entry.slice(0, at), entry.slice(at + 1)]
}

/** The attributes that the environment adds; none at all when one of them is malformed. */
export const resourceAttributes = (): Record<string, string> => {
  const text = process.env.OTEL_RESOURCE_ATTRIBUTES
  if (!text) return {}
  const entries = text.split(",")
  if (!entries.every((entry) => entry.indexOf("=") > 0)) return {}
  try {
    return Object.fromEntries(entries.map((entry) => split(entry).map(decodeURIComponent)))
  } catch {
    return {}
  }
}

/** Who exports. What the process says of itself goes before the environment. */
export const resource = () => ({
  serviceName: "zodezidez",
  serviceVersion: InstallationVersion,
  attributes: {
    ...resourceAttributes(),
    "deployment.environment.name": InstallationChannel,
    "zodezidez.client": Flag.ZODEZIDEZ_CLIENT,
    "zodezidez.run": runID,
    "service.instance.id": runID,
  },
})

export const headers = (text = Flag.OTEL_EXPORTER_OTLP_HEADERS): Record<string, string> =>
  text ? Object.fromEntries(text.split(",").map(split)) : {}

const options = (signal: "logs" | "traces") => ({
  url: `${endpoint}/v1/${signal}`,
  headers: headers(),
  resource: resource(),
})

export const loggers = () => (exporters ? [Effect.suspend(() => exporters.logger(options("logs")))] : [])

export const tracingLayer = exporters
  ? Layer.unwrap(Effect.sync(() => exporters.tracer(options("traces"))))
  : Layer.empty
