/*
 * Checks the Gemini route from both ends: the body that a request is lowered into, and the events
 * that come from an answer. Lowering is compared directly, while answers are queued as server-sent
 * events on a local provider that the file starts once and stops at the end. `read` queues the
 * chunks before it sends, and the tests look at the last event to see how an answer was closed.
 */
import { afterAll, expect, test } from "vitest"
import { Message } from "../schema/messages.ts"
import { geminiChunk } from "../testing/answers.ts"
import { call, PNG, pictured, tool, UPDATE, update } from "../testing/parts.ts"
import { collect, type Input, lowered, requestOn, sse, startProvider } from "../testing/provider.ts"
import { route } from "./gemini.ts"

const provider = await startProvider()
afterAll(provider.stop)

const read = (...chunks: ReadonlyArray<object>) => {
  provider.answer(sse(...chunks))
  return collect(requestOn(route, provider.url))
}

test("a call goes back with its signature, and a result's picture after its text", async () => {
  const signed = { ...call("1"), providerMetadata: { google: { thoughtSignature: "S" } } }
  // The first update has no turn before it and opens one; the last joins the user turn that holds
  // the tool result.
  expect(
    (await lowered(route, { messages: [update, Message.assistant(signed), pictured("1"), update] })).contents,
  ).toEqual([
    { role: "user", parts: [{ text: UPDATE }] },
    { role: "model", parts: [{ functionCall: { name: "read", args: { path: "1" } }, thoughtSignature: "S" }] },
    {
      role: "user",
      parts: [
        { functionResponse: { name: "read", response: { name: "read", content: "x" } } },
        { inlineData: { mimeType: "image/png", data: PNG } },
        { text: UPDATE },
      ],
    },
  ])
})

// The first row loses its tools to the choice "none", and its `seed` has no field in the body. In
// the second, a schema without properties gives no `parameters`. In the third a budget of 0 is
// kept, while "yes" is dropped because it is not a boolean.
test.each<[Input, object]>([
  [{ tools: [tool], toolChoice: "none", generation: { seed: 1 } }, {}],
  [
    { system: "s", tools: [{ ...tool, inputSchema: { type: "object" } }], toolChoice: "read" },
    {
      systemInstruction: { parts: [{ text: "s" }] },
      tools: [{ functionDeclarations: [{ name: "read", description: "Reads" }] }],
      toolConfig: { functionCallingConfig: { mode: "ANY", allowedFunctionNames: ["read"] } },
    },
  ],
  [
    { providerOptions: { gemini: { thinkingConfig: { thinkingBudget: 0, includeThoughts: "yes" } } } },
    { generationConfig: { thinkingConfig: { thinkingBudget: 0 } } },
  ],
])("body of %j", async (input, fields) => {
  // The strict comparison also fails on keys that are present but undefined, so it shows that
  // unset fields are left out.
  expect(await lowered(route, input)).toStrictEqual({ contents: [], ...fields })
})

// Usage alone is enough for a finish, with the reason "unknown". After an empty chunk there is
// none, and the text delta stays last.
test.each([
  [{ candidates: [{ content: { role: "model" }, finishReason: "MAX_TOKENS" }] }, { type: "finish", reason: "length" }],
  [{ candidates: [{ finishReason: "SAFETY" }] }, { type: "finish", reason: "content-filter" }],
  [{ usageMetadata: { promptTokenCount: 1 } }, { type: "finish", reason: "unknown" }],
  [{}, { type: "text-delta" }],
  [{ error: { code: 503, message: "Overloaded" } }, { type: "provider-error", message: "Overloaded" }],
])("an answer that ends with %j", async (last, event) => {
  // The error row reports usage first, to show that the error still comes last and no finish
  // follows it.
  const usage = "error" in last ? { usageMetadata: {} } : {}
  const { events, error } = await read({ ...geminiChunk({ text: "a" }), ...usage }, last)
  expect(error).toBeUndefined()
  expect(events.at(-1)).toMatchObject(event)
})
