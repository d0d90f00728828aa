/*
 * Runs `draft` against a mock language model, so that both its result and the request it sends can
 * be checked. The mock streams prepared parts and records its calls, from which the tests read the
 * prompt, the temperature and the provider options. Covered are a good answer, the two ways of
 * passing the system texts, and the two kinds of failure.
 */
import type { LanguageModelV3StreamPart } from "@ai-sdk/provider"
import { convertArrayToReadableStream, MockLanguageModelV3 } from "ai/test"
import { describe, expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import { type Draft, draft } from "./generate.ts"

const agent = { identifier: "docs-writer", whenToUse: "Use this agent when...", systemPrompt: "You write." }

/**
 * The stream is made inside `doStream`, since a stream can be read only once and each call needs
 * its own.
 */
const answering = (...parts: ReadonlyArray<LanguageModelV3StreamPart>) =>
  new MockLanguageModelV3({ doStream: async () => ({ stream: convertArrayToReadableStream([...parts]) }) })

/**
 * A complete answer in the order of a real stream: the text is opened, filled by one delta and
 * closed, and then the finish part ends it with the reason "stop".
 */
const answer = (text: string) =>
  answering(
    { type: "text-start", id: "1" },
    { type: "text-delta", id: "1", delta: text },
    { type: "text-end", id: "1" },
    {
      type: "finish",
      finishReason: { unified: "stop", raw: "stop" },
      usage: {
        inputTokens: { total: 1, noCache: 1, cacheRead: 0, cacheWrite: 0 },
        outputTokens: { total: 1, text: 1, reasoning: 0 },
      },
    },
  )

/**
 * `input` is spread last, so a test names only the fields in which it differs. The signal belongs
 * to a controller that nobody aborts.
 */
const run = (language: MockLanguageModelV3, input: Partial<Draft> = {}) =>
  draft(
    {
      ...{
        language,
        model: model("gpt-5", { npm: "@ai-sdk/openai" }),
        system: ["One", "Two"],
        takesInstructions: false,
      },
      ...{ description: "writes docs", names: ["build", "plan"], telemetry: {}, ...input },
    },
    new AbortController().signal,
  )

describe("a draft", () => {
  it("is what the model answers to the description", async () => {
    const language = answer(JSON.stringify(agent))
    expect(await run(language)).toEqual(agent)
    const { prompt, temperature, responseFormat } = language.doStreamCalls[0]!
    // The two system texts stay two messages, and the request follows as the user's.
    expect(prompt.map(({ role }) => role)).toEqual(["system", "system", "user"])
    expect(prompt[2]?.content).toEqual([
      {
        type: "text",
        text: `Create an agent configuration based on this request: "writes docs".

IMPORTANT: The following identifiers already exist and must NOT be used: build, plan
  Return ONLY the JSON object, no other text, do not wrap in backticks`,
      },
    ])
    expect([temperature, responseFormat?.type]).toEqual([0.3, "json"])
  })

  it("comes with instructions in place of system messages where the sign-in wants that", async () => {
    const language = answer(JSON.stringify(agent))
    await run(language, { takesInstructions: true })
    const { prompt, providerOptions } = language.doStreamCalls[0]!
    expect(prompt.map(({ role }) => role)).toEqual(["user"])
    // Here the texts are joined by a line break into one option, which is why only the user's
    // message is left in the prompt.
    expect(providerOptions?.openai).toMatchObject({ instructions: "One\nTwo", store: false })
  })

  // `toBe` demands the very same error object: `draft` throws the error of the stream part as it
  // is, without wrapping it. The second answer is valid JSON, but its identifier is a number and
  // the other two fields are absent, so it doesn't fit the schema.
  it("fails with the provider's error, and when the answer has another form", async () => {
    const error = new Error("Quota exceeded")
    await expect(run(answering({ type: "error", error }))).rejects.toBe(error)
    await expect(run(answer('{"identifier": 1}'))).rejects.toThrow("No object generated")
  })
})
