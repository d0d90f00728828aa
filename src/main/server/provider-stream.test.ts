import { afterEach, expect, it, vi } from "vitest"
import { installProviderStreamDiagnostics, instrumentProviderStream } from "./provider-stream.ts"

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const lines = (level: "info" | "warn") => {
  const { mock } = vi.spyOn(console, level).mockImplementation(() => {})
  return () => mock.calls.map(([line]) => JSON.parse(line.replace("[velto:provider-stream] ", "")))
}

const answering = (response: Response) => {
  vi.stubGlobal("fetch", async () => response)
  installProviderStreamDiagnostics("http://gateway")
}

it("counts a gateway's stream that comes byte by byte, and passes it on unchanged", async () => {
  const info = lines("info")
  const text = [
    ": comment",
    'data: {"choices":[{"delta":{"role":"assistant","content":"да","reasoning":"ab","reasoning_content":""}}],"delta":"x"}',
    'data: {"choices":[{"delta":{"tool_calls":[1,2]},"finish_reason":"stop"},{"finish_reason":"odd"},{"finish_reason":"stop"}]}',
    'event: a\r\ndata: {"type":"Error.Delta","delta":"abc"}',
    'data: {"type":null}',
    "data: 1\ndata: 2",
    "data: [DONE]",
  ].join("\r\n\n")
  const body = ReadableStream.from([...Buffer.from(text)].map((byte) => Uint8Array.of(byte)))
  answering(new Response(body, { headers: { "content-type": "Text/Event-Stream" } }))
  expect(await (await fetch("http://gateway/v1/chat/completions")).text()).toBe(text)
  expect(info()).toMatchObject([
    {
      status: 200,
      frames: 7,
      dataFrames: 6,
      doneFrames: 1,
      jsonFrames: 4,
      invalidJsonFrames: 1,
      rootEventTypes: { missing: 3, error: 1, delta: 0 },
      rootFieldPresence: { type: 2, delta: 2, role: 0 },
      contentLength: 2,
      reasoningDeltas: 2,
      otherDeltaLength: 3,
      toolCallDeltas: 2,
      roleDeltas: 1,
      finishReasons: ["stop", "other"],
    },
  ])
})

it.each([
  ["http://gateway/v1/models", "application/json"],
  ["http://gateway.example/v1/chat/completions", "text/event-stream"],
])("leaves the answer of %s as %s alone", async (url, type) => {
  const response = new Response("data: 1", { headers: { "content-type": type } })
  answering(response)
  expect(await fetch(new Request(url))).toBe(response)
})

it("warns once when the counting fails, and goes on passing chunks", async () => {
  const [info, warn] = [lines("info"), lines("warn")]
  const noBytes = ReadableStream.from([1, 2]) as unknown as ReadableStream<Uint8Array>
  expect(await Array.fromAsync(instrumentProviderStream(noBytes, 200))).toEqual([1, 2])
  expect([info(), warn()]).toMatchObject([[], [{ readError: "TypeError" }]])
})
