/*
 * Exercises the Responses route in both directions against one provider that is started for the
 * file and stopped after the last test. Two tests lower a request and compare the resulting body,
 * either its `input` alone or the whole of it. The others go through `read`, which hands the
 * provider a scripted list of events, sends a request and collects what the route makes of the
 * answer. The `store` option runs through both halves, because it decides how reasoning is sent
 * back and when its blocks close.
 */
import { afterAll, expect, test } from "vitest"
import { type ContentPart, Message, ToolResultPart } from "../schema/messages.ts"
import { call, PNG_URL, pictured, UPDATE, update } from "../testing/parts.ts"
import { collect, lowered, requestOn, sse, startProvider } from "../testing/provider.ts"
import { route } from "./openai-responses.ts"

const provider = await startProvider()
afterAll(provider.stop)

/**
 * The answer has to be set before the request goes out. `store` is false unless a test says
 * otherwise, so reasoning takes the path on which the last block waits for its item.
 */
const read = (events: ReadonlyArray<object>, store = false) => {
  provider.answer(sse(...events))
  return collect(requestOn(route.with({ providerOptions: { openai: { store } } }), provider.url))
}
const completed = { type: "response.completed" }
const done = (item: object) => ({ type: "response.output_item.done", item })

const reasoning = (text: string, openai: Record<string, unknown>): ContentPart => ({
  type: "reasoning",
  text,
  providerMetadata: { openai },
})
const said = (text: string) => ({ role: "assistant", content: [{ type: "output_text", text }] })
/**
 * The two parts with item id "r" in the history below merge into a single item with this summary.
 */
const summary = ["a", "b"].map((text) => ({ type: "summary_text", text }))

// Without a store, "plain" is dropped for want of encrypted content and the hosted search leaves
// nothing behind. With it, each id is referenced once, although "r" has two parts.
test.each([
  [false, [said("x"), { type: "reasoning", summary, encrypted_content: "E" }, said("y")]],
  [true, [said("x"), ...["r", "plain", "ws"].map((id) => ({ type: "item_reference", id })), said("y")]],
])("history with store %s", async (store, input) => {
  const hosted = {
    id: "ws",
    name: "web_search",
    providerExecuted: true,
    providerMetadata: { openai: { itemId: "ws" } },
  }
  // The last part disappears in both modes, encrypted or not, because an answer may not end with
  // its reasoning. "no id" disappears too, having nothing to be referenced or replayed by. The
  // texts "x" and "y" stay separate messages since other parts stand between them.
  const answer = Message.assistant([
    Message.text("x"),
    reasoning("a", { itemId: "r", reasoningEncryptedContent: null }),
    reasoning("b", { itemId: "r", reasoningEncryptedContent: "E" }),
    reasoning("no content", { itemId: "plain" }),
    reasoning("no id", {}),
    { type: "tool-call", ...hosted, input: {} },
    ToolResultPart.make({ ...hosted, result: {} }),
    Message.text("y"),
    reasoning("cut off", { itemId: "last", reasoningEncryptedContent: "E" }),
  ])
  expect((await lowered(route, { messages: [answer], providerOptions: { openai: { store } } })).input).toEqual(input)
})

test("calls, results, updates and options", async () => {
  // Two values are there to be left out: "nothing" is missing from the expected `include`, and the
  // empty `instructions` from the body.
  const openai = {
    include: ["nothing", "reasoning.encrypted_content"],
    instructions: "",
    reasoningSummary: "auto",
    serviceTier: "flex",
  }
  // The first update follows a user message and joins it as a second text. The last one follows a
  // tool result, which has no role, and so opens a user message of its own.
  const messages = [Message.user("u"), update, Message.assistant(call("1")), pictured("1"), update]
  const text = (text: string) => ({ type: "input_text", text })
  expect(
    await lowered(route, { system: "s", messages, toolChoice: "none", providerOptions: { openai } }),
  ).toStrictEqual({
    model: "m",
    input: [
      { role: "system", content: "s" },
      { role: "user", content: [text("u"), text(UPDATE)] },
      { type: "function_call", call_id: "1", name: "read", arguments: '{"path":"1"}' },
      { type: "function_call_output", call_id: "1", output: [text("x"), { type: "input_image", image_url: PNG_URL }] },
      { role: "user", content: [text(UPDATE)] },
    ],
    tool_choice: "none",
    store: false,
    service_tier: "flex",
    include: ["reasoning.encrypted_content"],
    reasoning: { summary: "auto" },
    stream: true,
  })
})

// With a store, each part closes as soon as it is done and names only its item. Without one, part
// 0 is closed when part 1 begins, and part 1 stays open until the item is done, where it picks up
// "E".
test.each([
  [false, { itemId: "r", reasoningEncryptedContent: "E" }],
  [true, { itemId: "r" }],
])("with store %s the last part of a summary ends with %j", async (store, last) => {
  const part = (summary_index: number) =>
    ["added", "done"].map((state) => ({
      type: `response.reasoning_summary_part.${state}`,
      item_id: "r",
      summary_index,
    }))
  const { events } = await read(
    [...part(0), ...part(1), done({ type: "reasoning", id: "r", encrypted_content: "E" }), completed],
    store,
  )
  expect(events.filter(({ type }) => type === "reasoning-end")).toEqual([
    { type: "reasoning-end", id: "r:0", providerMetadata: { openai: { itemId: "r" } } },
    { type: "reasoning-end", id: "r:1", providerMetadata: { openai: last } },
  ])
})

/**
 * No test here announces this call with an "added" event first, so the "done" event alone has to
 * yield it.
 */
const functionCall = done({ type: "function_call", id: "f", call_id: "c", name: "n", arguments: "" })
const incomplete = (reason: string) => ({ type: "response.incomplete", response: { incomplete_details: { reason } } })

// In the first row the call comes after the terminal event and is not read, hence "stop". In the
// second the cut-off outranks the finished call. The fourth shows that reasoning never announced
// still gets a block. In the last, an "error" event does not end the stream, so the completion
// after it still counts.
test.each([
  [[completed, functionCall], "", "stop"],
  [[functionCall, incomplete("max_output_tokens")], "tool-input-end tool-call ", "length"],
  [[done({ type: "web_search_call", id: "w", code: null }), completed], "tool-call tool-result ", "stop"],
  [[done({ type: "reasoning", id: "r" }), incomplete("other")], "reasoning-start reasoning-end ", "unknown"],
  [[{ type: "error" }, completed], "", "stop"],
])("events and finish: %#", async (sent, between, reason) => {
  const { types, events } = await read(sent)
  expect(types.replace("provider-error ", "")).toBe(`step-start ${between}step-finish finish`)
  expect(events.at(-1)).toEqual({ type: "finish", reason })
})

// The rows cover a code that is null, a code and message nested under `error`, neither of them,
// and a failed response whose code marks the overflow.
test.each([
  [{ type: "error", code: null, param: null, message: "Slow down" }, { message: "Slow down" }],
  [{ type: "error", error: { code: "server_error", message: "Oops", param: null } }, { message: "server_error: Oops" }],
  [{ type: "error" }, { message: "OpenAI Responses stream error" }],
  [
    { type: "response.failed", response: { error: { code: "context_length_exceeded", message: "Big" } } },
    { message: "context_length_exceeded: Big", classification: "context-overflow" },
  ],
])("the provider's error %j", async (event, told) => {
  expect(await read([event])).toMatchObject({ events: [{ type: "provider-error", ...told }], error: undefined })
})

test("arguments without their call fail the stream", async () => {
  const { error } = await read([{ type: "response.function_call_arguments.delta", item_id: "x", delta: "{" }])
  expect(error?.reason.message).toBe("OpenAI Responses tool argument delta is missing its tool call")
})
