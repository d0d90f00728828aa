/*
 * Checks the body and the warnings that a call of the Responses model leads to. Each test hands a
 * model id and call options to `sent` and compares what comes back. The first tests cover plain
 * settings and provider options, the next ones the differences between models and service tiers,
 * and the last ones the hosted tools and the input that makes a call fail. The small helpers build
 * the parts that several rows of a table share.
 */
import type { JSONObject } from "@ai-sdk/provider"
import { expect, it } from "vitest"
import { type Call, copilotOptions, sent } from "../testing/scripted.ts"

/**
 * Reduces warnings to their feature names, so that a test pins their order and number but not
 * their wording. A warning without a `feature` becomes "other".
 */
const features = (warnings: ReadonlyArray<object> = []) =>
  warnings.map((it) => ("feature" in it ? it.feature : "other"))

// Gives nearly every option at once, so that a wire name that goes wrong shows up in the
// comparison of the whole body.
it("sends the settings and options under their wire names", async () => {
  const schema = { type: "object" } as const
  const { body, warnings } = await sent("responses", "gpt-5", {
    maxOutputTokens: 9,
    stopSequences: ["END"],
    seed: 0,
    topK: 3,
    responseFormat: { type: "json", schema },
    tools: [{ type: "function", name: "read", inputSchema: schema }],
    toolChoice: { type: "tool", toolName: "read" },
    ...copilotOptions({
      include: ["reasoning.encrypted_content"] as Array<string>,
      instructions: "Be brief",
      logprobs: true,
      maxToolCalls: 2,
      metadata: { a: 1 },
      parallelToolCalls: false,
      previousResponseId: "resp_0",
      promptCacheKey: "ses_1",
      reasoningSummary: "auto",
      safetyIdentifier: "safe",
      store: false,
      strictJsonSchema: true,
      textVerbosity: "low",
      user: "me",
      unknown: 1,
    }),
  })
  // Some entries come from elsewhere than their own option. `logprobs: true` becomes
  // `top_logprobs: 20` and adds the second `include` entry, `strictJsonSchema` shows up both in
  // the text format and in the tool, and `unknown` is gone.
  expect(body).toEqual({
    model: "gpt-5",
    input: [{ role: "user", content: [{ type: "input_text", text: "Hello" }] }],
    max_output_tokens: 9,
    text: { format: { type: "json_schema", strict: true, name: "response", schema }, verbosity: "low" },
    max_tool_calls: 2,
    metadata: { a: 1 },
    parallel_tool_calls: false,
    previous_response_id: "resp_0",
    store: false,
    user: "me",
    instructions: "Be brief",
    include: ["reasoning.encrypted_content", "message.output_text.logprobs"],
    prompt_cache_key: "ses_1",
    safety_identifier: "safe",
    top_logprobs: 20,
    reasoning: { summary: "auto" },
    tools: [{ type: "function", name: "read", parameters: schema, strict: true }],
    tool_choice: { type: "function", name: "read" },
    stream: true,
  })
  // The order is that of the list in `getArgs`, not that of the call. `seed: 0` is warned about
  // too, since only `undefined` counts as not given.
  expect(features(warnings)).toEqual(["topK", "seed", "stopSequences"])
})

it("sends nothing that wasn't asked for", async () => {
  // An empty tool list takes the tool choice with it: neither `tools` nor `tool_choice` is sent,
  // although the choice is "required".
  const { body } = await sent("responses", "gpt-5", { tools: [], toolChoice: { type: "required" } })
  expect(Object.keys(body)).toEqual(["model", "input", "stream"])
})

const sampling = { temperature: 1, top_p: 0.5 }
const reasoning = { reasoning: { effort: "low" } }
const as = (role: string) => ({ input: [{ role, content: "Be brief" }] })

// Each row holds the model, the tier, the expected rest of the body and the warned features.
// Models that don't reason keep the sampling settings and lose the effort; reasoning models do the
// reverse. The role of the system prompt changes with the model as well, and for o1-mini the
// prompt is left out, which gives the "other" warning.
it.each([
  ["gpt-5-chat-latest", "flex", { ...as("system"), ...sampling }, ["reasoningEffort", "serviceTier"]],
  ["gpt-4.1", "priority", { ...as("system"), ...sampling, service_tier: "priority" }, ["reasoningEffort"]],
  ["gpt-5-nano", "flex", { ...as("developer"), ...reasoning, service_tier: "flex" }, ["temperature", "topP"]],
  ["gpt-5-nano", "priority", { ...as("developer"), ...reasoning }, ["temperature", "topP", "serviceTier"]],
  ["o1-mini", "auto", { input: [], ...reasoning, service_tier: "auto" }, ["other", "temperature", "topP"]],
])("fits the call to %s with the tier %s", async (model, serviceTier, expected, warned) => {
  const { body, warnings } = await sent("responses", model, {
    prompt: [{ role: "system", content: "Be brief" }],
    temperature: 1,
    topP: 0.5,
    ...copilotOptions({ serviceTier, reasoningEffort: "low" }),
  })
  expect(body).toEqual({ model, stream: true, ...expected })
  expect(features(warnings)).toEqual(warned)
})

const hosted = (name: string, args: JSONObject): Call => ({
  tools: [{ type: "provider", id: `openai.${name}`, name, args }],
})
/**
 * Nested on purpose: the filters must reach the body unchanged at every depth, unlike the other
 * arguments, whose keys are renamed.
 */
const filters = { type: "and", filters: [{ type: "or", filters: [{ key: "a", type: "eq", value: 1 }] }] }
const SOURCES = ["web_search_call.action.sources"]
const OUTPUTS = ["code_interpreter_call.outputs"]

// Each row holds the tool's type, its arguments as the caller writes them, the same in wire form,
// and the `include` entries that offering the tool adds. Without a fourth value, `include` must be
// absent.
it.each<[string, JSONObject, object, Array<string>?]>([
  ["code_interpreter", {}, { container: { type: "auto" } }, OUTPUTS],
  ["code_interpreter", { container: "box" }, { container: "box" }, OUTPUTS],
  ["code_interpreter", { container: { fileIds: ["f"] } }, { container: { type: "auto", file_ids: ["f"] } }, OUTPUTS],
  [
    "file_search",
    { vectorStoreIds: ["v"], maxNumResults: 3, ranking: { scoreThreshold: 0.5 }, filters },
    { vector_store_ids: ["v"], max_num_results: 3, ranking_options: { score_threshold: 0.5 }, filters },
  ],
  ["web_search", { filters: { allowedDomains: ["a.b"] } }, { filters: { allowed_domains: ["a.b"] } }, SOURCES],
  ["web_search_preview", { searchContextSize: "low", filters: {} }, { search_context_size: "low" }, SOURCES],
  [
    "image_generation",
    { inputImageMask: { fileId: "f" }, partialImages: 2 },
    { input_image_mask: { file_id: "f" }, partial_images: 2 },
  ],
])("offers and chooses the hosted %s with %j", async (type, args, record, include) => {
  // The tool is offered under its type as name, and the choice must come out as `{ type }`,
  // without the `name` that a chosen function carries.
  const { body } = await sent("responses", "m", { ...hosted(type, args), toolChoice: { type: "tool", toolName: type } })
  expect([body.tools, body.tool_choice, body.include]).toEqual([[{ type, ...record }], { type }, include])
})

// The tool vanishes without a warning, but the list itself is still sent, empty.
it("skips a provider's tool that it doesn't know", async () => {
  expect(await sent("responses", "m", hosted("other", {}))).toMatchObject({ body: { tools: [] }, warnings: [] })
})

// Unlike an unsupported setting, malformed input rejects the call. The rows are a value one above
// its bound, an argument that the tool doesn't know, and a required argument left out.
it.each<[Call, string]>([
  [copilotOptions({ logprobs: 21 }), "invalid copilot provider options"],
  [hosted("image_generation", { colour: "red" }), "colour"],
  [hosted("file_search", {}), "vectorStoreIds"],
])("refuses %j", async (call, message) => {
  await expect(sent("responses", "m", call)).rejects.toThrow(message)
})
