/*
 * Checks what prepare makes of a step before the model is called: the system prompt, the options,
 * the tools and the headers. The helper request fills in a complete input, so that each test names
 * just what it is about, and runs prepare with an instance provided. Plugins are played by hooks
 * that change the output object they are handed, as the tests do in place. No model is called.
 */
import { it } from "@effect/vitest"
import { SessionID } from "@zodezidez/schema/session-id"
import type { TriggerHooks } from "@zodezidez-ai/plugin"
import { jsonSchema, type ModelMessage, tool } from "ai"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import { InstanceRef } from "../../effect/instance-ref.ts"
import { hooked } from "../../testing/model.ts"
import { model } from "../../testing/provider.ts"
import { instance, userMessage } from "../../testing/session.ts"
import { type Input, prepare } from "./request.ts"

const sessionID = SessionID.make("ses_1")
const plain = tool({ inputSchema: jsonSchema({ type: "object" }), execute: async () => "" })
const agent = { name: "build", mode: "primary" as const, permission: [], options: {}, prompt: "You build." }
const provider = (id: string, options = {}) => ({ id, options }) as Input["provider"]

/**
 * The hooks are taken out and wrapped as a plugin; the remaining fields come last and replace the
 * defaults. A test that passes plugin itself would lose its hooks.
 */
const request = ({ hooks = {}, ...input }: Partial<Input> & { readonly hooks?: TriggerHooks } = {}) =>
  Effect.provideService(
    prepare({
      user: userMessage(sessionID),
      sessionID,
      model: model("m"),
      agent,
      system: ["Directory: /repo", ""],
      messages: [{ role: "user", content: "Hello" }],
      tools: {},
      provider: provider("local"),
      auth: undefined,
      plugin: hooked(hooks),
      flags: { outputTokenMax: undefined, client: "cli" },
      ...input,
    }),
    InstanceRef,
    instance(),
  )

describe("the system prompt", () => {
  it.effect("holds the agent's text, the step's and the user's, in this order", () =>
    Effect.gen(function* () {
      const user = userMessage(sessionID, { system: "Be brief." })
      const { messages } = yield* request({ user })
      expect(messages).toEqual([
        { role: "system", content: "You build.\nDirectory: /repo\nBe brief." },
        { role: "user", content: "Hello" },
      ])
      // An agent without a prompt of its own gets a default text. The test doesn't fix its words,
      // just that at least 200 characters stand before the step's text; the s flag lets the dot
      // match line breaks.
      const { prompt: _, ...others } = agent
      expect((yield* request({ agent: others })).system[0]).toMatch(/^.{200,}\nDirectory: \/repo$/s)
    }),
  )

  it.effect("has two texts at most when plugins add to it, and theirs when they replace it", () =>
    Effect.gen(function* () {
      // A plugin changes the list in place. With an argument it also replaces the first text, and
      // that is what decides how the list is treated afterwards.
      const add = (first?: string) => ({
        "experimental.chat.system.transform": (_: unknown, { system }: { system: Array<string> }) => {
          if (first) system[0] = first
          system.push("a", "b")
        },
      })
      // While the first text is untouched, all that was added is joined into a second one: "a" and
      // "b" become "a\nb". Once it is replaced, the plugin's list stays as it is, with three
      // texts.
      expect((yield* request({ hooks: add() })).system).toEqual(["You build.\nDirectory: /repo", "a\nb"])
      expect((yield* request({ hooks: add("Own") })).system).toEqual(["Own", "a", "b"])
    }),
  )

  it.effect("travels among the options with a ChatGPT sign-in", () =>
    Effect.gen(function* () {
      const auth = { type: "oauth" as const, refresh: "", access: "", expires: 0 }
      // The prompt has to be in one place alone: it is gone from the messages and stands in
      // options.instructions.
      const { messages, params } = yield* request({ provider: provider("openai"), auth })
      expect(messages).toEqual([{ role: "user", content: "Hello" }])
      expect(params.options.instructions).toBe("You build.\nDirectory: /repo")
    }),
  )
})

it.effect("lays options over each other: the model's, the agent's, the variant's, and what plugins make of them", () =>
  Effect.gen(function* () {
    // Traced through the layers: a.y goes from 1 to the agent's 2 while a.x stays, so nested
    // records are merged and not replaced. b becomes 2, and c becomes 2 and then the variant's 3.
    // The hook comes last and sets a.x to "changed".
    const own = { a: { x: 1, y: 1 }, b: 1, c: 1 }
    const input = {
      model: model("m", { options: own, variants: { high: { c: 3 } } }),
      agent: { ...agent, options: { a: { y: 2 }, b: 2, c: 2 }, temperature: 0.3 },
      user: userMessage(sessionID, { model: { ...userMessage(sessionID).model, variant: "high" } }),
    }
    const { params, messageTransformOptions } = yield* request({
      ...input,
      hooks: {
        "chat.params": (_, output) => {
          output.options.a.x = "changed"
          output.topK = 7
        },
      },
    })
    expect(params).toMatchObject({ temperature: 0.3, topK: 7, options: { a: { x: "changed", y: 2 }, b: 2, c: 3 } })
    // The very same object, not an equal one, so what a plugin changes in the options counts for
    // the messages too.
    expect(messageTransformOptions).toBe(params.options)
    // The hook wrote into a nested record. The model's own options must be unchanged, or the
    // change would leak into later calls.
    expect(own.a.x).toBe(1)
    // A small request skips the variant, so c stays at the agent's 2.
    expect((yield* request({ ...input, small: true })).params.options).toMatchObject({ c: 2 })
  }),
)

describe("the tools", () => {
  // Deliberately not in alphabetical order, as the tests expect the names sorted.
  const tools = { write: plain, edit: plain, bash: plain, apply_patch: plain, read: plain }
  // The permission edit covers write, edit and apply_patch together. The tools vanish just when
  // the pattern is "*"; with "*.md" they stay, since other files may still be changed.
  const deny = (pattern: string) => [{ permission: "edit", pattern, action: "deny" as const }]

  it.effect.each([
    { input: {}, expected: ["apply_patch", "bash", "edit", "read", "write"] },
    { input: { permission: deny("*") }, expected: ["bash", "read"] },
    { input: { permission: deny("*.md") }, expected: ["apply_patch", "bash", "edit", "read", "write"] },
    {
      input: { user: userMessage(sessionID, { tools: { bash: false, read: true } }) },
      expected: ["apply_patch", "edit", "read", "write"],
    },
  ])("$input leave $expected", ({ input, expected }) =>
    Effect.gen(function* () {
      // Compares lists of keys, so the order of the tools is checked along with the choice.
      expect(Object.keys((yield* request({ ...input, tools })).tools)).toEqual(expected)
    }),
  )

  it.effect("have loose schemas at OpenAI, and are never missing at Copilot when the history has calls", () =>
    Effect.gen(function* () {
      const openai = yield* request({ tools, model: model("gpt-5", { npm: "@ai-sdk/openai" }) })
      expect(openai.tools.read).toMatchObject({ strict: false })
      const call = { type: "tool-call" as const, toolCallId: "c", toolName: "read", input: {} }
      const messages: Array<ModelMessage> = [{ role: "assistant", content: [call] }]
      const copilot = { provider: provider("github-copilot") }
      // No tools were given, but the history holds a call, so a placeholder tool is declared. The
      // next line shows that without such a call the list stays empty.
      expect(Object.keys((yield* request({ ...copilot, messages })).tools)).toEqual(["_noop"])
      expect((yield* request(copilot)).tools).toEqual({})
    }),
  )
})

it.effect("ties the calls of a session together by headers", () =>
  Effect.gen(function* () {
    const user = userMessage(sessionID)
    // The model's headers and the plugin both set X-Own, to show which one wins, and the model
    // sets X-Session-Id, which the request would otherwise be free to fill.
    const input = {
      user,
      parentSessionID: SessionID.make("ses_0"),
      model: model("m", { headers: { "X-Own": "model", "X-Session-Id": "model" } }),
      hooks: {
        "chat.headers": (_: unknown, { headers }: { headers: Record<string, string> }) => {
          headers["X-Own"] = "plugin"
        },
      },
    }
    // An exact comparison, so a header too many fails as well. The plugin's X-Own beats the
    // model's, and the model's X-Session-Id is kept, while x-session-affinity still carries the
    // session's real id.
    expect((yield* request(input)).headers).toEqual({
      "x-session-affinity": sessionID,
      "X-Session-Id": "model",
      "x-parent-session-id": "ses_0",
      "User-Agent": "zodezidez/local",
      "X-Own": "plugin",
    })
    // The program's own provider gets further headers that name the project, the session, the
    // user's message and the client. The project comes from the instance that the helper provides,
    // and the client from the flags.
    expect((yield* request({ ...input, provider: provider("zodezidez") })).headers).toMatchObject({
      "x-zodezidez-project": "project",
      "x-zodezidez-session": sessionID,
      "x-zodezidez-request": user.id,
      "x-zodezidez-client": "cli",
    })
  }),
)
