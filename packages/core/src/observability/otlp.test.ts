/*
 * Covers the parsing of the OTEL variables and then a whole export to a local HTTP server in the
 * part of the collector. otlp.ts decides on import whether it exports at all, so the tests import
 * it dynamically, and the export test sets its environment first.
 */
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { Effect } from "effect"
import { afterEach, expect, it, vi } from "vitest"

afterEach(() => {
  vi.unstubAllEnvs()
  // Makes the next import evaluate otlp.ts again, under the environment of that test.
  vi.resetModules()
})

// One malformed entry discards the rest as well: "a=1,b" yields nothing, not even `a`. Only the
// first "=" separates, and "%zz" fails to decode.
it.each([
  ["a=1,my%20key=x%3Dy", { a: "1", "my key": "x=y" }],
  ["a=1=2", { a: "1=2" }],
  ["a=1,b", {}],
  ["a=1,", {}],
  ["=1", {}],
  ["a=%zz", {}],
])("resource attributes %j", async (text, attributes) => {
  const { resourceAttributes } = await import("./otlp.ts")
  vi.stubEnv("OTEL_RESOURCE_ATTRIBUTES", text)
  expect(resourceAttributes()).toEqual(attributes)
})

it("reads headers as they come", async () => {
  const { headers } = await import("./otlp.ts")
  // Unlike resource attributes, headers are neither decoded nor rejected: `d` gets an empty value,
  // the space before `e` stays, and the later `a` wins.
  expect(headers("a=b=c,d, e=1,a=2")).toEqual({ a: "2", d: "", " e": "1" })
  expect(headers("")).toEqual({})
})

interface Attribute {
  readonly key: string
  readonly value: { readonly stringValue: string }
}

it("sends records and spans with the resource to a collector", async () => {
  const received = new Map<string, { authorization: string | undefined; body: any }>()
  const server = createServer(async (request, response) => {
    const chunks = await request.toArray()
    const body = JSON.parse(Buffer.concat(chunks).toString())
    received.set(request.url!, { authorization: request.headers.authorization, body })
    response.end("{}")
  })
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  // The slash at the end is kept when "/v1/logs" is appended, hence the double slash in the paths
  // expected below.
  vi.stubEnv("OTEL_EXPORTER_OTLP_ENDPOINT", `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  vi.stubEnv("OTEL_EXPORTER_OTLP_HEADERS", "authorization=Basic a=")
  vi.stubEnv("OTEL_RESOURCE_ATTRIBUTES", "team=core,service.instance.id=mine")
  const Observability = await import("../observability.ts")
  const { runID } = await import("./shared.ts")

  // The program's end closes the layer; the checks below rely on both exports having arrived by
  // then.
  await Effect.runPromise(Effect.log("hello").pipe(Effect.withSpan("work"), Effect.provide(Observability.layer)))
  server.close()

  expect([...received.keys()].sort()).toEqual(["//v1/logs", "//v1/traces"])
  const logs = received.get("//v1/logs")!
  const traces = received.get("//v1/traces")!
  expect(logs.body.resourceLogs[0].scopeLogs[0].logRecords[0].body).toEqual({ stringValue: "hello" })
  expect(traces.body.resourceSpans[0].scopeSpans[0].spans[0].name).toBe("work")
  for (const { authorization, resource } of [
    { ...logs, resource: logs.body.resourceLogs[0].resource },
    { ...traces, resource: traces.body.resourceSpans[0].resource },
  ]) {
    expect(authorization).toBe("Basic a=")
    const attributes = resource.attributes.map(({ key, value }: Attribute) => [key, value.stringValue])
    // The environment's "mine" loses to the run ID, because `resource` spreads those attributes
    // first; `team` has no rival and stays.
    expect(Object.fromEntries(attributes)).toMatchObject({
      "service.name": "zodezidez",
      "service.version": "local",
      "zodezidez.client": "cli",
      "zodezidez.run": runID,
      "service.instance.id": runID,
      team: "core",
    })
  }
})
