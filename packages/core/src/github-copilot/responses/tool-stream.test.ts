/*
 * Checks that a tool item gives the same calls and results whether its answer comes whole or as a
 * stream. A table pairs each wire item with the parts expected from it, and one test runs both
 * ways for every row. Two more tests cover what only a stream has: the code that arrives as pieces
 * of JSON, and the early stages of an image.
 */
import { describe, expect, it } from "vitest"
import { added, answer, completed, done } from "../testing/events.ts"
import { type Call, copilotMetadata, hello, scripted, streamed } from "../testing/scripted.ts"

/**
 * The name differs from the type, so the web search row shows that the caller's name is the one
 * used.
 */
const offered: Call = { tools: [{ type: "provider", id: "openai.web_search", name: "search", args: {} }] }

/**
 * The two parts of a tool that the service runs. Both carry the item's id, "t" in every row.
 */
const hosted = (toolName: string, input: string, result: object) => [
  { type: "tool-call", toolCallId: "t", toolName, input, providerExecuted: true },
  { type: "tool-result", toolCallId: "t", toolName, result },
]

const hit = { attributes: {}, filename: "a.txt", score: 1, text: "A" }
const outputs = [{ type: "logs", logs: "1" }]
/**
 * The code holds quotes and a real line break, both of which must be escaped to fit into the JSON
 * of the input.
 */
const code = { type: "code_interpreter_call", id: "t", code: 'print("\n")', container_id: "box", outputs }
const codeDone = { type: "response.code_interpreter_call_code.done", output_index: 0, code: code.code }
const image = { type: "image_generation_call", id: "t", result: "final" }
const exec = { type: "exec", command: ["ls"], timeout_ms: 5, user: null, working_directory: "/a" }

// The expected parts show what gets lost or renamed on the way: the `sources` of the search action
// are dropped, `file_id` becomes `fileId`, and the `null` user of the shell command disappears.
// The shell row has no result, because the caller runs that call.
describe.each<[Readonly<Record<string, unknown>>, ReadonlyArray<object>]>([
  [
    { type: "web_search_call", id: "t", status: "completed", action: { type: "search", query: "q", sources: [] } },
    hosted("search", '{"action":{"type":"search","query":"q"}}', { status: "completed" }),
  ],
  [
    { type: "file_search_call", id: "t", queries: ["q"], results: [{ ...hit, file_id: "f" }] },
    hosted("file_search", "{}", { queries: ["q"], results: [{ ...hit, fileId: "f" }] }),
  ],
  [code, hosted("code_interpreter", JSON.stringify({ code: code.code, containerId: "box" }), { outputs })],
  [image, hosted("image_generation", "{}", { result: "final" })],
  [
    { type: "computer_call", id: "t" },
    hosted("computer_use", "", { type: "computer_use_tool_result", status: "completed" }),
  ],
  [
    { type: "local_shell_call", id: "t", call_id: "c", action: exec },
    [
      {
        type: "tool-call",
        toolCallId: "c",
        toolName: "local_shell",
        input: '{"action":{"type":"exec","command":["ls"],"timeoutMs":5,"workingDirectory":"/a"}}',
        ...copilotMetadata({ itemId: "t" }),
      },
    ],
  ],
])("a $type", (item, expected) => {
  it("reads the same whole and streamed, and leaves no call to the caller's functions", async () => {
    const model = scripted(answer([item])).copilot.responses("gpt-5")
    const whole = await model.doGenerate({ ...hello, ...offered })
    expect(whole.content).toEqual(expected)
    // The reason is "stop" for each row, even for the shell call that is left to the caller.
    expect(whole.finishReason.unified).toBe("stop")

    // The code interpreter needs one event more than the others, since its streamed call is
    // emitted when the code ends and not when the item is done.
    const events = [added(item), ...(item === code ? [codeDone] : []), done(item), completed()]
    const parts = await streamed("responses", events, offered)
    // The parts of the streamed input are filtered out, because a whole answer has no counterpart
    // for them.
    expect(parts.filter(({ type }) => type === "tool-call" || type === "tool-result")).toEqual(expected)
    expect(parts.at(-1)).toMatchObject({ finishReason: { unified: "stop" } })
  })
})

// The container id has a quote in it as well, so both values of the input have to be escaped.
it("streams code as the JSON of its input", async () => {
  const piece = { type: "response.code_interpreter_call_code.delta", output_index: 0, delta: code.code }
  const parts = await streamed("responses", [added({ ...code, container_id: 'b"ox' }), piece, codeDone])
  // Joined, the pieces are the opening with the container id, the escaped code and the closing
  // `"}`. None of them needs to be valid JSON by itself; the whole must parse.
  const input = parts.map((part) => (part.type === "tool-input-delta" ? part.delta : "")).join("")
  expect(JSON.parse(input)).toEqual({ containerId: 'b"ox', code: code.code })
})

// Both results belong to the one call "t": the rough image comes from the partial event, the final
// one from the finished item.
it("gives a result for each stage of an image", async () => {
  const partial = { type: "response.image_generation_call.partial_image", item_id: "t", partial_image_b64: "rough" }
  const parts = await streamed("responses", [added(image), partial, done(image)])
  expect(parts.filter((part) => part.type === "tool-result")).toMatchObject([
    { toolCallId: "t", result: { result: "rough" } },
    { toolCallId: "t", result: { result: "final" } },
  ])
})
