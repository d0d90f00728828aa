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
const roles = ({ messages }: Body) => messages.map(({ role }) => role[0]).join("")
const SKIP = "skip_thought_signature_validator"
const signatures = ({ messages }: Body) =>
  messages[2]!.tool_calls!.map((call) => Object(call).extra_content.google.thought_signature)

it.each([
  ["'max_tokens' is not supported. Use 'max_completion_tokens' instead.", tokens, [undefined, 16_384]],
  ["max_tokens: 16384 > 8192, which is the maximum allowed number of output tokens", tokens, [undefined, undefined]],
  ["conversation roles must alternate user/assistant/user/assistant/...", roles, "suatauaua"],
  ["Unexpected role 'user' after role 'tool'", roles, "suatauaua"],
  ["Unrecognized request argument supplied: reasoning_effort", (body: Body) => body.reasoning_effort, undefined],
  [
    "Unknown parameter: 'messages[2].reasoning_content'.",
    (body: Body) => body.messages[2]!.reasoning_content,
    undefined,
  ],
  ["Function call is missing a thought_signature in functionCall parts.", signatures, [SKIP, SKIP]],
  ["unknown variant `image_url`, expected `text`", (body: Body) => JSON.stringify(body).includes("AAAA"), false],
  ["No endpoints found that support image input", (body: Body) => JSON.stringify(body).includes("AAAA"), false],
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
  "Invalid 'messages[4].content[1].image_url': unsupported image format.",
])("leaves alone: %s", (message) => {
  expect(createRepairMemory()("m", request).repair(refused(message))).toBe(false)
})

it("remembers for each model what helped, and only that", () => {
  const attemptsAt = createRepairMemory()
  const attempts = attemptsAt("m", request)
  attempts.repair(refused("Function tools need reasoning_effort to be 'none'."))
  expect(JSON.parse(attempts.body()).reasoning_effort).toBe("none")
  attempts.repair(refused("Unsupported parameter: 'reasoning_effort'. Set reasoning_effort to 'none'."))
  attempts.succeed()
  const { reasoning_effort: _, ...others } = request
  expect(JSON.parse(attemptsAt("m", request).body())).toEqual(others)
  expect(JSON.parse(attemptsAt("other", request).body())).toEqual(request)
})
