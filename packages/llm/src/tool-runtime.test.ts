/*
 * Runs `dispatch` on a small set of tools and checks the result and the events it gives back.
 * Successes give one `tool-result` event; failures meant for the model give a `tool-error`
 * followed by a `tool-result` of type `error` with the same message. A defect is neither, and
 * rejects the promise.
 */
import { Effect, Schema } from "effect"
import { expect, test } from "vitest"
import * as Tool from "./tool.ts"
import { dispatch } from "./tool-runtime.ts"

const cause = new Error("cause")
const raw = { description: "", jsonSchema: {} }
const tools = {
  double: Tool.make({
    description: "",
    parameters: Schema.Struct({ n: Schema.Number }),
    success: Schema.FiniteFromString,
    // The success schema encodes the number as a string, so 2 gives the text "4". `Infinity`
    // passes as input, but its double can't be encoded as finite.
    execute: ({ n }) => Effect.succeed(n * 2),
  }),
  echo: Tool.make({ ...raw, execute: Effect.succeed }),
  shown: Tool.make({
    ...raw,
    execute: Effect.succeed,
    // The shown text is the call's id, "c", which proves that it replaces the returned value.
    toModelOutput: ({ callID }) => [{ type: "text", text: callID }],
  }),
  idle: Tool.make(raw),
  failing: Tool.make({ ...raw, execute: () => new Tool.ToolFailure({ message: "No", error: cause }) }),
  broken: Tool.make({ ...raw, execute: () => Effect.die(cause) }),
}
const call = (name: string, input?: unknown, set: Tool.Tools = tools) =>
  Effect.runPromise(dispatch(set, { id: "c", name, input }))

test.each([
  ["double", { n: 2 }, { type: "text", value: "4" }],
  ["echo", { a: 1 }, { type: "json", value: { a: 1 } }],
  ["echo", { type: "text", value: "as it is" }, { type: "text", value: "as it is" }],
  ["shown", { type: "text", value: "not this" }, { type: "text", value: "c" }],
])("%s of %j", async (name, input, result) => {
  expect(await call(name, input)).toMatchObject({ result, events: [{ type: "tool-result", id: "c", name, result }] })
})

test.each([
  ["toString", {}, /^Unknown tool: toString$/],
  ["idle", {}, /^Tool has no execute handler: idle$/],
  ["double", {}, /^Invalid tool input: /],
  ["double", { n: Infinity }, /^Tool returned an invalid value for its success schema: /],
  ["echo", { type: "error", value: "Mine" }, /^Mine$/],
])("%s of %j is an error for the model", async (name, input, pattern) => {
  const message = expect.stringMatching(pattern)
  // `toString` is looked up in an empty set, where a plain property access would find the method
  // that objects inherit.
  expect((await call(name, input, name === "toString" ? {} : tools)).events).toEqual([
    { type: "tool-error", id: "c", name, message },
    { type: "tool-result", id: "c", name, result: { type: "error", value: message } },
  ])
})

test("a tool's own failure keeps its cause, and a defect isn't hidden", async () => {
  expect((await call("failing")).events[0]).toMatchObject({ message: "No", error: cause })
  // `Effect.die` raises a defect, not a typed failure, and the very same error must come out.
  await expect(call("broken")).rejects.toBe(cause)
})
