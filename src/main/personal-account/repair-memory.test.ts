import { expect, it } from "vitest"
import { createRepairMemory } from "./repair-memory.ts"

const picture = { type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } }
const call = { id: "c", type: "function", function: { name: "read", arguments: "{}" } }
const request = {
  model: "m",
  max_tokens: 16_384,
  reasoning_effort: "medium",
  messages: [
    { role: "system", content: "s" },
    { role: "user", content: "a" },
    { role: "assistant", reasoning_content: "why", tool_calls: [call, call] },
    { role: "tool", content: "x" },
    { role: "user", content: [{ type: "text", text: "b" }, picture] },
    { role: "assistant", content: "c" },
    { role: "assistant", content: "d" },
  ],
}
type Body = typeof request

const refused = (message: unknown) => JSON.stringify({ error: { message } }, undefined, 2).replaceAll("'", "\\u0027")
const tokens = (body: Body) => [body.max_tokens, Object(body).max_completion_tokens]
const effort = (body: Body) => body.reasoning_effort
const withPicture = ({ messages }: Body) => messages[4]!.content
const NOTED = expect.stringMatching(/^b\n\n\[A picture was here/)
const roles = ({ messages }: Body) => messages.map(({ role }) => role[0]).join("")
const SKIP = "skip_thought_signature_validator"
const signatures = ({ messages }: Body) =>
  messages[2]!.tool_calls!.map((call) => Object(call).extra_content.google.thought_signature)

it.each([
  ["'max_tokens' is not supported. Use 'max_completion_tokens' instead.", tokens, [undefined, 16_384]],
  ["max_tokens: 16384 > 8192, which is the maximum allowed number of output tokens", tokens, [undefined, undefined]],
  ["Range of max_tokens should be [1, 8192]", tokens, [undefined, undefined]],
  ["Invalid 'max_tokens': integer above maximum value. Expected a value <= 4096.", tokens, [undefined, undefined]],
  ["Expected last role User or Tool (or Assistant with prefix True) for serving but got assistant", roles, "suatuau"],
  ["Assistant response prefill is incompatible with enable_thinking.", roles, "suatuau"],
  ["conversation roles must alternate user/assistant/user/assistant/...", roles, "suatauaua"],
  ["Unexpected role 'user' after role 'tool'", roles, "suatauaua"],
  ["Unrecognized request argument supplied: reasoning_effort", effort, undefined],
  [
    "Unknown parameter: 'messages[2].reasoning_content'.",
    (body: Body) => body.messages[2]!.reasoning_content,
    undefined,
  ],
  ["Function call is missing a thought_signature in functionCall parts.", signatures, [SKIP, SKIP]],
  ["unknown variant `image_url`, expected `text`", withPicture, NOTED],
  ["No endpoints found that support image input", withPicture, NOTED],
  ["this model is missing data required for image input", withPicture, NOTED],
  ["Image input is not enabled for this model", withPicture, NOTED],
  ["Model does not support images. Please use a model that does.", withPicture, NOTED],
  ["At most 0 image(s) may be provided in one prompt.", withPicture, NOTED],
  [
    "for 'role:user' the following must be satisfied[('messages.4.content' : value must be a string)]",
    withPicture,
    NOTED,
  ],
])("avoids: %s", (message, read, expected) => {
  const attempts = createRepairMemory()("m", request)
  expect(attempts.repair(refused(message))).toBe(true)
  expect(read(JSON.parse(attempts.body()))).toEqual(expected)
  expect(attempts.repair(refused(message))).toBe(false)
})

it.each([
  "The `reasoning_content` in the thinking mode must be passed back to the API.",
  "'max_tokens' or 'max_completion_tokens' is too large: 16384. This model's maximum context length is 32768 tokens and your request has 20000 input tokens",
  "This model's maximum context length is 8192 tokens. However, you requested 24184 tokens (7800 in the messages, 16384 in the completion).",
  "You uploaded an unsupported image. Please make sure your image has of one the following formats: ['png', 'jpeg'].",
  "The image data you provided does not represent a valid image.",
  "Failed to load image or audio file",
  "The model does not support images larger than 8000 pixels.",
  "Invalid 'messages[4].content[1].image_url': unsupported image format.",
])("leaves alone: %s", (message) => {
  expect(createRepairMemory()("m", request).repair(refused(message))).toBe(false)
})

it("remembers for each model what helped, and only that", () => {
  const attemptsAt = createRepairMemory()
  const attempts = attemptsAt("m", request)
  attempts.repair(refused("Function tools need reasoning_effort to be 'none'."))
  expect(effort(JSON.parse(attempts.body()))).toBe("none")
  attempts.repair(refused("Unsupported parameter: 'reasoning_effort'. Set reasoning_effort to 'none'."))
  attempts.succeed()
  const { reasoning_effort: _, ...others } = request
  expect(JSON.parse(attemptsAt("m", request).body())).toEqual(others)
  expect(JSON.parse(attemptsAt("other", request).body())).toEqual(request)
})

it("switches reasoning off where only its use with tools is refused", () => {
  const attempts = createRepairMemory()("m", request)
  attempts.repair(refused("Function tools with reasoning_effort are not supported. Please use /v1/responses instead."))
  expect(effort(JSON.parse(attempts.body()))).toBe("none")
})
