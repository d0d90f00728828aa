/*
 * Plays both sides of `ToolRuns` at once: wrapped tools are started by id, while a generator
 * stands in for the provider's stream and then throws. The ids pick the outcome: one tool is still
 * running, one fails and one has its call left out of the stream.
 */
import { jsonSchema, type TextStreamPart, type ToolSet, tool } from "ai"
import { expect, it } from "vitest"
import { ToolRuns } from "./tool-runs.ts"

type Part = TextStreamPart<ToolSet>

const call = (toolCallId: string) => ({ type: "tool-call", toolCallId, toolName: "run", input: {} }) as Part

it("lets tools finish when the provider breaks off, and gives their results before the failure", async () => {
  const runs = new ToolRuns()
  const finished = Promise.withResolvers<string>()
  const execute = (_: unknown, { toolCallId }: { readonly toolCallId: string }) => {
    if (toolCallId === "bad") throw new Error("refused")
    return finished.promise
  }
  const tools = runs.wrap({ run: tool({ inputSchema: jsonSchema({ type: "object" }), execute }) })
  // `bad` also rejects towards its caller; the catch keeps that from surfacing as an unhandled
  // rejection.
  const start = (toolCallId: string) =>
    Promise.resolve(tools.run!.execute!({}, { toolCallId, messages: [] })).catch(() => {})

  const stream = async function* () {
    // All three wait for the reader; `unseen` never gets its call, so it leaves no result.
    for (const id of ["slow", "bad", "unseen"]) start(id)
    yield call("slow")
    yield call("bad")
    yield { type: "finish-step" } as Part
    setTimeout(() => finished.resolve("done"), 20)
    throw new Error("reset")
  }
  const parts: Array<Part> = []
  const reading = (async () => {
    for await (const part of runs.read(stream())) parts.push(part)
  })()
  await expect(reading).rejects.toThrow("reset")
  // The first three parts are the two calls and `finish-step`.
  expect(parts.slice(3)).toMatchObject([
    { type: "tool-result", toolCallId: "slow", output: "done" },
    { type: "tool-error", toolCallId: "bad", error: new Error("refused") },
  ])
})
