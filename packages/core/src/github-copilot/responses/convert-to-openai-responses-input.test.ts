/*
 * Checks how a prompt becomes Responses input, mostly by calling the converter directly through
 * `convert`. Two tests go through the whole model with `sent` instead, because there the request's
 * own handling of storage and tools matters. One shared earlier turn is converted with and without
 * storage, so the two expectations show exactly what becomes a reference. Order counts throughout,
 * as the input lists are compared whole.
 */
import type { LanguageModelV3Prompt } from "@ai-sdk/provider"
import { describe, expect, it } from "vitest"
import { copilotOptions, sent } from "../testing/scripted.ts"
import { convertToOpenAIResponsesInput } from "./convert-to-openai-responses-input.ts"

/**
 * Storage is off unless a test says otherwise, which is the case where items have to be sent in
 * full. Only texts that begin with "file-" count as uploads here.
 */
const convert = (prompt: LanguageModelV3Prompt, store = false) =>
  convertToOpenAIResponsesInput({ prompt, store, systemMessageMode: "system", fileIdPrefixes: ["file-"] })

const file = (mediaType: string, data: string | URL) => ({ type: "file", mediaType, data }) as const

it("sends a file as its address, its upload or its data", async () => {
  const url = new URL("https://example.com/a")
  // The third part has index 2, which gives the name "part-2.pdf" below. "AQID" is base64 already
  // and must pass through unchanged.
  const content = [
    { ...file("image/*", "AQID"), ...copilotOptions({ imageDetail: "low" }) },
    file("image/png", url),
    file("application/pdf", "AQID"),
    file("application/pdf", url),
    file("image/png", "file-1"),
    file("application/pdf", "file-2"),
  ]
  expect((await convert([{ role: "user", content }])).input).toEqual([
    {
      role: "user",
      content: [
        { type: "input_image", image_url: "data:image/jpeg;base64,AQID", detail: "low" },
        { type: "input_image", image_url: url.href },
        { type: "input_file", filename: "part-2.pdf", file_data: "data:application/pdf;base64,AQID" },
        { type: "input_file", file_url: url.href },
        { type: "input_image", file_id: "file-1" },
        { type: "input_file", file_id: "file-2" },
      ],
    },
  ])
})

it("refuses other files", async () => {
  await expect(convert([{ role: "user", content: [file("audio/wav", "")] }])).rejects.toThrow(
    "file part media type audio/wav",
  )
})

describe("an earlier turn", () => {
  // All thoughts made here share the id "rs", so they are pieces of one reasoning item.
  const thought = (text: string) =>
    ({ type: "reasoning", text, ...copilotOptions({ itemId: "rs", reasoningEncryptedContent: "sealed" }) }) as const
  const tool = { toolCallId: "c", toolName: "read" }
  // A tool run by the provider: its call is marked `providerExecuted`, and its result sits in the
  // assistant message beside it.
  const hosted = { toolCallId: "ws", toolName: "search" }
  const approval = { type: "tool-approval-response", approvalId: "ap", approved: false } as const
  // The same approval stands in two tool messages but may be answered once. The first denial
  // carries an `approvalId` and so isn't sent as an output; the second has none and becomes the
  // output "No".
  const prompt: LanguageModelV3Prompt = [
    {
      role: "assistant",
      content: [
        thought("One"),
        thought(""),
        thought("Two"),
        { type: "reasoning", text: "Foreign" },
        { type: "text", text: "Yes", ...copilotOptions({ itemId: "msg" }) },
        { type: "tool-call", ...tool, input: { a: 1 } },
        { type: "tool-call", ...hosted, input: {}, providerExecuted: true },
        { type: "tool-result", ...hosted, output: { type: "json", value: {} } },
      ],
    },
    {
      role: "tool",
      content: [
        approval,
        { type: "tool-result", ...tool, output: { type: "execution-denied", ...copilotOptions({ approvalId: "ap" }) } },
        { type: "tool-result", ...tool, output: { type: "execution-denied", reason: "No" } },
      ],
    },
    { role: "tool", content: [approval] },
  ]
  // These items are the same with and without storage: text and the caller's function calls are
  // sent in full either way.
  const said = [
    { role: "assistant", content: [{ type: "output_text", text: "Yes" }], id: "msg" },
    { type: "function_call", call_id: "c", name: "read", arguments: '{"a":1}' },
  ]
  const answered = [
    { type: "mcp_approval_response", approval_request_id: "ap", approve: false },
    { type: "function_call_output", call_id: "c", output: "No" },
  ]
  const foreign = {
    message:
      'Non-OpenAI reasoning parts are not supported. Skipping reasoning part: {"type":"reasoning","text":"Foreign"}.',
  }

  // "One" begins the item, the empty thought only causes a warning, and "Two" is added to the
  // summary, which ends with two texts. The hosted result has no stored item to point to, so it
  // ends in a warning as well.
  it("is sent again when the service stores nothing", async () => {
    const summary = ["One", "Two"].map((text) => ({ type: "summary_text", text }))
    const { input, warnings } = await convert(prompt)
    expect(input).toEqual([{ type: "reasoning", id: "rs", encrypted_content: "sealed", summary }, ...said, ...answered])
    expect(warnings).toMatchObject([
      { message: expect.stringContaining("Cannot append empty reasoning part") },
      foreign,
      { message: "Results for OpenAI tool search are not sent to the API when store is false" },
    ])
  })

  // One reference stands for all three thoughts, and the empty one causes no warning because its
  // text isn't needed. "ws" comes from the hosted result and not from its call. The approval is
  // referenced just before its answer.
  it("is named by references otherwise", async () => {
    const [rs, ws, ap] = ["rs", "ws", "ap"].map((id) => ({ type: "item_reference", id }))
    const { body, warnings } = await sent("responses", "gpt-5", { prompt })
    expect(body.input).toEqual([rs, ...said, ws, ap, ...answered])
    expect(warnings).toMatchObject([foreign])
  })
})

// The tool's name alone isn't enough, since a caller may have a function called "local_shell" of
// its own.
it("knows the local shell only when the call offers it", async () => {
  const shell = { toolCallId: "c", toolName: "local_shell" }
  const action = { type: "exec", command: ["ls"] }
  const input = { action: { ...action, timeoutMs: 5, workingDirectory: "/a" } }
  const prompt: LanguageModelV3Prompt = [
    { role: "assistant", content: [{ type: "tool-call", ...shell, input }] },
    { role: "tool", content: [{ type: "tool-result", ...shell, output: { type: "json", value: { output: "a" } } }] },
  ]
  const tool = { type: "provider", id: "openai.local_shell", name: "local_shell", args: {} } as const
  const { body } = await sent("responses", "gpt-5", { prompt, tools: [tool] })
  expect(body.tools).toEqual([{ type: "local_shell" }])
  // The action's field names change to the wire's spelling, and the output's fields are spread
  // beside `call_id`.
  expect(body.input).toEqual([
    { type: "local_shell_call", call_id: "c", action: { ...action, timeout_ms: 5, working_directory: "/a" } },
    { type: "local_shell_call_output", call_id: "c", output: "a" },
  ])
  // The same prompt without the tool falls back to plain function items.
  expect((await convert(prompt)).input).toMatchObject([{ type: "function_call" }, { type: "function_call_output" }])
})
