/*
 * Checks the Messages protocol from both sides against a test provider. Some tests lower a request
 * and compare the resulting body, or the message of the refusal; others make the provider answer
 * with given events and compare what the stream reader emits. The provider is shared by the whole
 * file, and `read` sets its answer before it sends, so reads must run one after another. One test
 * joins the two sides: it reads an answer and lowers it again.
 */
import { afterAll, expect, test } from "vitest"
import { Message } from "../schema/messages.ts"
import { CacheHint } from "../schema/options.ts"
import { LLMResponse } from "../schema/response.ts"
import { anthropicBlock } from "../testing/answers.ts"
import { call, failed, image, PNG, pictured, tool, UPDATE, update } from "../testing/parts.ts"
import { collect, type Input, lowered, requestOn, sse, startProvider } from "../testing/provider.ts"
import { route } from "./anthropic-messages.ts"

const provider = await startProvider()
afterAll(provider.stop)

const read = (...events: ReadonlyArray<object>) => {
  provider.answer(sse(...events))
  return collect(requestOn(route, provider.url))
}
const text = (text: string) => ({ type: "text", text })
const hinted = (text: string, ttlSeconds?: number) => ({
  ...Message.text(text),
  cache: new CacheHint({ type: "ephemeral", ttlSeconds }),
})

// The four marks go to the tool, both system texts and "c"; "d" comes fifth and goes without. A
// ttl of 3600 seconds becomes "1h", while 3599 falls short of it and sends no ttl.
test("the first four hints get marks, and a picture uses none", async () => {
  const picture = { ...image, cache: hinted("").cache }
  const input = {
    cache: { tools: true },
    tools: [tool],
    system: [hinted("a", 3600), hinted("b", 3599)],
    prompt: [picture, hinted("c"), hinted("d")],
  }
  const { tools, system, messages } = await lowered(route, input)
  const mark = { type: "ephemeral" }
  const marks = [...tools, ...system, ...messages[0].content].map((block) => block.cache_control)
  expect(marks).toEqual([mark, { ...mark, ttl: "1h" }, mark, undefined, mark, undefined])
})

// Eight messages go in and four come out. The first holds nothing but unsigned reasoning. In the
// second the blank text is removed, which leaves signed reasoning in last place, and that goes
// too. The update joins the user message with the second result, and the user message with only an
// empty text vanishes.
test("unsigned reasoning, blank text and last thoughts are left out, and a message that is empty then", async () => {
  const unsigned = { type: "reasoning", text: "hm" } as const
  const sent = [
    Message.assistant(unsigned),
    Message.assistant([{ ...unsigned, providerMetadata: { anthropic: { signature: "s" } } }, Message.text(" ")]),
    Message.assistant([unsigned, Message.text("\n\n"), call("1"), call("2")]),
    pictured("1"),
    failed("2"),
    update,
    Message.user(""),
    Message.user([Message.text(""), image]),
  ]
  const picture = { type: "image", source: { type: "base64", media_type: "image/png", data: PNG } }
  expect((await lowered(route, { messages: sent })).messages).toEqual([
    {
      role: "assistant",
      content: ["1", "2"].map((id) => ({ type: "tool_use", id, name: "read", input: { path: id } })),
    },
    { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: [text("x"), picture] }] },
    {
      role: "user",
      content: [{ type: "tool_result", tool_use_id: "2", content: '{"code":1}', is_error: true }, text(UPDATE)],
    },
    { role: "user", content: [picture] },
  ])
})

// Both sides go through the same renaming, "read:0" to "read_0"; were one of them left alone, the
// result would point to no call.
test("a call that another model has made keeps one id with its result, which the API takes", async () => {
  const { messages } = await lowered(route, { messages: [Message.assistant([call("read:0")]), failed("read:0")] })
  expect(messages).toMatchObject([{ content: [{ id: "read_0" }] }, { content: [{ tool_use_id: "read_0" }] }])
})

// The system role needs the right model and no user message after it. Otherwise the update joins
// the user message before it, so "other" ends with one message.
test.each([
  ["claude-opus-4-8", [], "user system"],
  ["claude-opus-4-8", [Message.user("b")], "user user"],
  ["other", [], "user"],
])("a system update for %s: %#", async (id, after, roles) => {
  const { messages } = await lowered(route, { messages: [Message.user("a"), update, ...after] }, id)
  expect(messages.map(({ role }: { role: string }) => role).join(" ")).toBe(roles)
})

// Choosing "none" drops the tools too, the seed has no field in this body, and `maxTokens` of 7
// beats the route's limit of 100.
test.each<[Input, object]>([
  [{ tools: [tool], toolChoice: "none" }, {}],
  [
    { toolChoice: "required", generation: { maxTokens: 7, topK: 3, seed: 1 } },
    { tool_choice: { type: "any" }, max_tokens: 7, top_k: 3 },
  ],
  [
    { providerOptions: { anthropic: { thinking: { type: "enabled", budgetTokens: 9 } } } },
    { thinking: { type: "enabled", budget_tokens: 9 } },
  ],
])("body of %j", async (input, fields) => {
  const limited = route.with({ limits: { output: 100 } })
  expect(await lowered(limited, input)).toStrictEqual({
    model: "m",
    messages: [],
    stream: true,
    max_tokens: 100,
    ...fields,
  })
})

test.each<[Input, string]>([
  [
    { messages: [Message.assistant(call("1")), update, failed("1")] },
    "Anthropic Messages system updates cannot split a local tool call from its tool result",
  ],
  [
    { providerOptions: { anthropic: { thinking: { type: "enabled" } } } },
    "Anthropic thinking provider option requires budgetTokens",
  ],
  [{ messages: [pictured("1", "application/pdf")] }, "Anthropic Messages does not support media type application/pdf"],
])("refuses: %#", async (input, message) => {
  // `lowered` gives the error text in place of a body when the request is refused.
  expect(await lowered(route, input)).toBe(message)
})

// Input is 10 + 5 = 15, since the null count adds nothing; output 20 replaces the earlier 1, and
// the total is 15 + 20 = 35.
test("usage is merged from the start and the end of the message", async () => {
  const usage = { input_tokens: 10, cache_read_input_tokens: 5, cache_creation_input_tokens: null, output_tokens: 1 }
  const { events } = await read(
    { type: "message_start", message: { usage } },
    {
      type: "message_delta",
      delta: { stop_reason: "stop_sequence", stop_sequence: "END" },
      usage: { output_tokens: 20 },
    },
  )
  expect(events.at(-1)).toMatchObject({
    reason: "stop",
    usage: { inputTokens: 15, nonCachedInputTokens: 10, cacheReadInputTokens: 5, outputTokens: 20, totalTokens: 35 },
    providerMetadata: { anthropic: { stopSequence: "END" } },
  })
})

test("a tool that the server ran goes back as it came", async () => {
  const blocks = [
    { type: "server_tool_use", id: "s", name: "web_search", input: {} },
    { type: "web_search_tool_result", tool_use_id: "s", content: { type: "web_search_tool_result_error" } },
  ]
  const { events } = await read(...blocks.flatMap((block, index) => anthropicBlock(index, block)), {
    type: "message_delta",
  })
  const { message } = LLMResponse.fromEvents(events)!
  expect(message.content[1]).toMatchObject({ name: "web_search", result: { type: "error" }, providerExecuted: true })
  // The update after the call would be refused if a tool run by the server counted as an open
  // call.
  expect((await lowered(route, { messages: [message, update] })).messages[0].content).toEqual(blocks)
})

test("an error event is classified by its message", async () => {
  const { events } = await read({
    type: "error",
    error: { type: "invalid_request_error", message: "prompt is too long" },
  })
  expect(events).toEqual([
    {
      type: "provider-error",
      message: "invalid_request_error: prompt is too long",
      classification: "context-overflow",
    },
  ])
})
