/*
 * Checks the body and the warnings that the chat model makes from a call's options. Each test
 * hands a partial call to one helper, which sends it through the scripted chat model and gives
 * back the body, the warnings or the failure. The first tests cover settings, tools and refused
 * input. The table at the end sends one prompt message at a time and compares the wire messages
 * that come of it.
 */
import type { LanguageModelV3Message } from "@ai-sdk/provider"
import { describe, expect, it } from "vitest"
import { type Call, copilotOptions, sent } from "../testing/scripted.ts"

/**
 * The model's name is fixed here, and a call without a prompt gets the one that shows up below as
 * the user message "Hello".
 */
const request = (call: Call) => sent("chat", "gpt-4.1", call)

// Both option groups are filled on purpose with clashing keys, to show which value wins and which
// keys get through.
it("sends the settings, and warns of those that it can't", async () => {
  const { body, warnings } = await request({
    maxOutputTokens: 9,
    temperature: 1,
    topP: 0.5,
    topK: 3,
    frequencyPenalty: 0.1,
    presencePenalty: 0.2,
    stopSequences: ["END"],
    seed: 7,
    responseFormat: { type: "json", schema: { type: "object" } },
    tools: [
      { type: "function", name: "read", description: "Reads", inputSchema: { type: "object" } },
      { type: "provider", id: "openai.web_search", name: "search", args: {} },
    ],
    toolChoice: { type: "tool", toolName: "read" },
    providerOptions: {
      copilot: { user: "me", reasoningEffort: "low", thinking_budget: 100, ignored: true },
      "github-copilot": { reasoningEffort: "high", textVerbosity: "low", temperature: 0, messages: [], extra: 1 },
    },
  })
  // The "github-copilot" effort "high" beats the "copilot" one, while "user" and the budget
  // survive from "copilot" because nothing replaces them. Unknown keys pass only from
  // "github-copilot": "extra" is sent and "ignored" isn't. The passed-through temperature 0
  // replaces the call's 1, but the empty "messages" is itself replaced by the converted prompt.
  expect(body).toEqual({
    model: "gpt-4.1",
    user: "me",
    max_tokens: 9,
    temperature: 0,
    top_p: 0.5,
    frequency_penalty: 0.1,
    presence_penalty: 0.2,
    response_format: { type: "json_object" },
    stop: ["END"],
    seed: 7,
    extra: 1,
    reasoning_effort: "high",
    verbosity: "low",
    messages: [{ role: "user", content: "Hello" }],
    tools: [{ type: "function", function: { name: "read", description: "Reads", parameters: { type: "object" } } }],
    tool_choice: { type: "function", function: { name: "read" } },
    thinking_budget: 100,
    stream: true,
  })
  // The array must match in length and order too: warnings about settings come first, those about
  // tools last.
  expect(warnings).toMatchObject([
    { feature: "topK" },
    { feature: "responseFormat" },
    { feature: "tool type: provider" },
  ])
})

it("sends no tool choice without tools", async () => {
  const { body } = await request({ tools: [], toolChoice: { type: "required" } })
  // The key names are compared because toEqual on the body would overlook fields that are present
  // but undefined.
  expect(Object.keys(body)).toEqual(["model", "messages", "stream"])
})

// The first row fails in the schema of the options, where the budget must be a number; the second
// fails while the prompt is converted.
it.each<[Call, string]>([
  [copilotOptions({ thinking_budget: "much" }), "invalid copilot provider options"],
  [
    { prompt: [{ role: "user", content: [{ type: "file", mediaType: "application/pdf", data: "" }] }] },
    "file part media type application/pdf",
  ],
])("refuses %j", async (call, message) => {
  await expect(request(call)).rejects.toThrow(message)
})

describe("a message", () => {
  const mark = { copilot_cache_control: { type: "ephemeral" } }
  const marked = copilotOptions(mark)
  // The opaque value travels in provider options, in the same shape in which a streamed answer
  // hands it out.
  const opaque = copilotOptions({ reasoningOpaque: "sealed" })
  const call = { type: "tool-call", toolCallId: "c", toolName: "read", input: { a: 1 } } as const
  const wireCall = { id: "c", type: "function", function: { name: "read", arguments: '{"a":1}' } }
  const result = { type: "tool-result", toolCallId: "c", toolName: "read" } as const

  it.each<[string, LanguageModelV3Message, ...Array<object>]>([
    ["of the system", { role: "system", content: "Be brief", ...marked }, { content: "Be brief", ...mark }],
    [
      "of one text has that part's options",
      { role: "user", content: [{ type: "text", text: "Hi", ...marked }], ...copilotOptions({ lost: true }) },
      { content: "Hi", ...mark },
    ],
    [
      "with images is a list",
      {
        role: "user",
        content: [
          { type: "text", text: "See", ...marked },
          { type: "file", mediaType: "image/*", data: new Uint8Array([1, 2, 3]) },
          { type: "file", mediaType: "image/png", data: new URL("https://example.com/a.png") },
        ],
        ...marked,
      },
      {
        content: [
          { type: "text", text: "See", ...mark },
          { type: "image_url", image_url: { url: "data:image/jpeg;base64,AQID" } },
          { type: "image_url", image_url: { url: "https://example.com/a.png" } },
        ],
        ...mark,
      },
    ],
    [
      "loses a reasoning that has no opaque value",
      { role: "assistant", content: [{ type: "reasoning", text: "Hm" }, call] },
      { content: null, tool_calls: [wireCall] },
    ],
    [
      "brings back its last reasoning with the opaque value of any part",
      {
        role: "assistant",
        content: [
          { type: "reasoning", text: "First" },
          { type: "reasoning", text: "Last" },
          { type: "text", text: "A" },
          { type: "text", text: "B" },
          { ...call, ...opaque },
        ],
      },
      {
        content: "AB",
        tool_calls: [{ ...wireCall, reasoningOpaque: "sealed" }],
        reasoning_text: "Last",
        reasoning_opaque: "sealed",
      },
    ],
    [
      "of tools becomes one for each result",
      {
        role: "tool",
        content: [
          { ...result, output: { type: "error-text", value: "No file" }, ...marked },
          { type: "tool-approval-response", approvalId: "a", approved: true },
          { ...result, output: { type: "json", value: { a: 1 } } },
          { ...result, output: { type: "execution-denied" } },
        ],
      },
      { tool_call_id: "c", content: "No file", ...mark },
      { tool_call_id: "c", content: '{"a":1}' },
      { tool_call_id: "c", content: "Tool execution denied." },
    ],
  ])("%s", async (_, message, ...expected) => {
    const { body } = await request({ prompt: [message] })
    // The role is the same for all the messages that come of one, so it is filled in here rather
    // than in every row.
    expect(body.messages).toEqual(expected.map((fields) => ({ role: message.role, ...fields })))
  })
})
