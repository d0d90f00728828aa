/*
 * Checks the shorthands for building a request and the rules for patching one. Messages and tool
 * choices are made from their loose forms and compared with the strict ones. A shared model and
 * request then serve the patch cases, which rely on updates building new records and leaving the
 * originals as they were.
 */
import { SchemaIssue } from "effect"
import { describe, expect, it } from "vitest"
import { route } from "../protocols/openai-chat.ts"
import { Message, SystemPart, ToolResultPart } from "./messages.ts"
import { Model } from "./model.ts"
import { ModelDefaults } from "./options.ts"
import { LLMRequest, ToolChoice, ToolDefinition } from "./request.ts"

const model = Model.make({ id: "m", provider: "p", route, defaults: { limits: { context: 10 } } })
const request = new LLMRequest({
  model,
  system: SystemPart.content("be brief"),
  messages: [Message.user("hello")],
  tools: [],
  toolChoice: ToolChoice.make("auto"),
})

/**
 * Runs something that should throw and returns the schema issue as text, with the path to the bad
 * value. The issue sits in the error's `cause`. If nothing is thrown the result is undefined, and
 * the `toContain` checks fail.
 */
const issue = (run: () => unknown) => {
  try {
    run()
  } catch (error) {
    return SchemaIssue.makeFormatterDefault()((error as Error).cause as SchemaIssue.Issue)
  }
}

describe("messages", () => {
  it("take a text, a part or a list of parts", () => {
    const part = Message.text("hello")
    for (const content of ["hello", part, [part]]) expect(Message.user(content).content).toEqual([part])
    expect(Message.make(request.messages[0]!)).toBe(request.messages[0])
  })

  it("take a tool's answer, ready or bare", () => {
    const part = ToolResultPart.make({ id: "1", name: "read", result: "text" })
    expect(part.result).toEqual({ type: "json", value: "text" })
    expect(Message.tool(part)).toEqual(Message.tool({ id: "1", name: "read", result: "text" }))
  })

  it("refuse malformed parts", () => {
    expect(issue(() => Message.user({ type: "text", text: 1 } as never))).toContain('["content"][0]["text"]')
  })
})

it("chooses tools by mode, name or definition", () => {
  // Called like a mode on purpose: the string "none" would choose the mode, but the definition
  // chooses the tool.
  const tool = new ToolDefinition({ name: "none", description: "", inputSchema: {} })
  expect(ToolChoice.make("required")).toEqual(new ToolChoice({ type: "required" }))
  expect(ToolChoice.make("read")).toEqual(ToolChoice.named("read"))
  expect(ToolChoice.make(tool)).toEqual(new ToolChoice({ type: "tool", name: "none" }))
})

describe("patches", () => {
  it("return the very record when they name nothing", () => {
    expect(LLMRequest.update(request, {})).toBe(request)
    expect(Model.update(model, {})).toBe(model)
  })

  it("clear what they name without a value, but never the model", () => {
    // Names two fields without a value: `toolChoice` is cleared, while `model` falls back to the
    // request's own.
    const updated = LLMRequest.update(request, { model: undefined, toolChoice: undefined, id: "x" })
    expect(updated.model).toBe(model)
    expect(updated.toolChoice).toBeUndefined()
    expect([updated.id, updated.messages]).toEqual(["x", request.messages])

    expect(model.defaults).toEqual(ModelDefaults.make({ limits: { context: 10 } }))
    expect(Model.update(model, { defaults: undefined }).defaults).toBeUndefined()
  })
})

it("takes only a model that was made as one", () => {
  // Spreading copies the fields but loses the class, and the model schema tests with `instanceof`.
  expect(issue(() => new LLMRequest({ ...request, model: { ...model } as never }))).toContain("Expected LLM.Model")
})
