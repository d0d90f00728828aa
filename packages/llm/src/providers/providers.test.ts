/*
 * Sends requests through the facades to one test provider and checks what arrives there: address,
 * headers and body. `send` does this for a model and also returns the reason of the failure, if
 * there is one. Cases about identity or a missing address stop at the model and send nothing. The
 * provider is shared by the whole file, while stubbed environment variables are undone after each
 * test.
 */
import { afterAll, afterEach, expect, test, vi } from "vitest"
import * as LLM from "../llm.ts"
import * as RouteAuth from "../route/auth.ts"
import { Route } from "../route/route.ts"
import type { Model } from "../schema/model.ts"
import { collect, startProvider } from "../testing/provider.ts"
import { AmazonBedrock, Anthropic, Azure, Google, OpenAI, OpenAICompatible, OpenRouter, XAI } from "./index.ts"

const provider = await startProvider()
afterAll(provider.stop)
afterEach(() => vi.unstubAllEnvs())

const baseURL = provider.url
/**
 * With a key in the options, these cases do not depend on the environment of the machine.
 */
const keyed = { baseURL, apiKey: "key" }

/**
 * The answer is empty, as the tests look at the request and not at the reply. If the call fails
 * before anything is sent, `requests[0]` is undefined, the body parses from "{}" and `reason`
 * holds the failure.
 */
const send = async (model: Model) => {
  const requests = provider.answer("")
  const { error } = await collect(LLM.request({ model }))
  return { ...requests[0], body: JSON.parse(requests[0]?.body ?? "{}"), reason: error?.reason }
}

test.each([
  ["anthropic", Anthropic, "ANTHROPIC_API_KEY", "/messages", { "x-api-key": "env", "anthropic-version": "2023-06-01" }],
  [
    "google",
    Google,
    "GOOGLE_GENERATIVE_AI_API_KEY",
    "/models/m:streamGenerateContent?alt=sse",
    { "x-goog-api-key": "env" },
  ],
  ["openai", OpenAI, "OPENAI_API_KEY", "/responses", { authorization: "Bearer env" }],
  ["azure", Azure, "AZURE_OPENAI_API_KEY", "/responses?api-version=v1", { "api-key": "env" }],
  ["openrouter", OpenRouter, "OPENROUTER_API_KEY", "/chat/completions", { authorization: "Bearer env" }],
  ["xai", XAI, "XAI_API_KEY", "/responses", { authorization: "Bearer env" }],
])("%s reads its variable for each request", async (id, facade, variable, url, headers) => {
  // The empty key counts as missing, so the variable is used. One model serves all three steps
  // below, which shows that the variable is not read when the model is made.
  const model = facade.configure({ baseURL, apiKey: "" }).model("m")
  expect(model.provider).toBe(id)
  vi.stubEnv(variable, undefined)
  // When key and variable both fail, the failure of the last one tried is reported. An unset
  // variable is a config error, whereas an empty one, below, is a missing credential.
  expect((await send(model)).reason).toMatchObject({
    _tag: "InvalidRequest",
    message: expect.stringMatching(/^Failed to resolve auth config: /),
  })
  vi.stubEnv(variable, "")
  expect((await send(model)).reason).toMatchObject({ kind: "missing", message: `Missing auth credential: ${variable}` })
  vi.stubEnv(variable, "env")
  expect(await send(model)).toMatchObject({ url, headers })
})

test("an auth that is given replaces the key", async () => {
  // The optional credential has no value and fails, so `orElse` moves on to the second auth and
  // the header "unused" is not sent.
  const auth = RouteAuth.optional(undefined).header("unused").orElse(RouteAuth.bearerHeader("x-own", "mine"))
  const { headers } = await send(Anthropic.configure({ ...keyed, auth }).model("m"))
  expect(headers).toMatchObject({ "x-own": "Bearer mine" })
  expect(headers).not.toHaveProperty("x-api-key")
})

test("Azure sends no bearer, and never falls back to OpenAI's address", async () => {
  // Holds a conflict on purpose: the version "2" in `queryParams` has to beat "1", and the
  // Authorization header has to disappear.
  const options = {
    ...keyed,
    headers: { Authorization: "x" },
    apiVersion: "1",
    queryParams: { "api-version": "2" },
    useCompletionUrls: true,
  }
  const { url, headers } = await send(Azure.configure(options).model("m"))
  expect([url, headers?.authorization]).toEqual(["/chat/completions?api-version=2", undefined])
  // Neither a resource name nor a base URL is given, so the error comes from `model`, before any
  // request.
  expect(() => Azure.configure({ apiKey: "key" }).model("m")).toThrow(
    "Route.model(azure-openai-responses) requires an endpoint baseURL — configure it on the route first",
  )
})

test.each([
  [Azure.configure({ resourceName: " mine " }), "azure", "https://mine.openai.azure.com/openai/v1"],
  [AmazonBedrock.provider, "amazon-bedrock", "https://bedrock-runtime.us-east-1.amazonaws.com"],
  [OpenAICompatible.groq.configure({ apiKey: "key" }), "groq", "https://api.groq.com/openai/v1"],
  [OpenAICompatible.configure({ baseURL, provider: "moonshot" }), "moonshot", baseURL],
])("provider and address: %#", (facade, id, address) => {
  const model = facade.model("m")
  expect([facade.id, model.provider, Route.of(model).endpoint.baseURL]).toEqual([id, id, address])
})

/**
 * The reasoning defaults as they look in a Responses body: effort and summary end up nested under
 * `reasoning`.
 */
const thinking = { reasoning: { effort: "medium", summary: "auto" }, include: ["reasoning.encrypted_content"] }

test.each([
  ["gpt-4o", {}],
  ["GPT-5-chat-latest", {}],
  ["gpt-5-mini", thinking],
  ["gpt-5.3-codex", thinking],
  ["gpt-5.5-pro", { ...thinking, text: { verbosity: "low" } }],
])("OpenAI's defaults for %s", async (model, fields) => {
  // `toEqual` compares the whole body, so a default that slips in for "gpt-4o" fails the test.
  expect((await send(OpenAI.configure(keyed).model(model))).body).toEqual({
    model,
    input: [],
    stream: true,
    store: false,
    ...fields,
  })
})

test("configured options win over the defaults, and OpenRouter's are sent", async () => {
  // Both groups go to both facades, and each body is checked for the options of its own provider.
  const providerOptions = {
    openai: { reasoningEffort: "high", store: true },
    openrouter: { usage: true, reasoning: "x", promptCacheKey: "k" },
  }
  const options = { ...keyed, providerOptions }
  expect((await send(OpenAI.configure(options).chat("gpt-5"))).body).toMatchObject({
    reasoning_effort: "high",
    store: true,
  })
  const { body } = await send(OpenRouter.configure(options).model("m"))
  // `reasoning` is the string "x" and not a record, so it must be missing from the body.
  expect([body.usage, body.prompt_cache_key, body.reasoning]).toEqual([{ include: true }, "k", undefined])
})
