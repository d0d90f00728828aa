/*
 * Passes prepared responses through `cortexFetch` with a sender that ignores its arguments, so no
 * request leaves the process.
 */
import { expect, it } from "vitest"
import { cortexFetch } from "./cortex.ts"

const through = (response: Response) => cortexFetch(async () => response)("https://a.test", { body: "{}" })

it("names the empty role of an event, wherever the pieces end", async () => {
  // Pieces of one byte split both the two-byte é and the role member. The last line has no line
  // break, so it comes out only at the flush.
  const bytes = Buffer.from('data: {"role" : "","content":"é"}\n\ndata: [DONE]')
  const body = ReadableStream.from(Array.from(bytes, (byte) => Uint8Array.of(byte)))
  const response = await through(new Response(body, { headers: { "content-type": "text/event-stream" } }))
  expect(await response.text()).toBe('data: {"role":"assistant","content":"é"}\n\ndata: [DONE]')
})

it.each([
  [
    '{"error":"Conversation complete"}',
    200,
    '{"choices":[{"finish_reason":"stop","message":{"content":"","role":"assistant"}}]}',
  ],
  ['{"message":"No such model"}', 400, '{"message":"No such model"}'],
  ["<html>", 400, "<html>"],
])("answers the refusal %s with %i", async (said, status, text) => {
  // Each answer arrives with status 400; only the completed conversation turns into a 200.
  const response = await through(new Response(said, { status: 400 }))
  expect([response.status, await response.text()]).toEqual([status, text])
})
