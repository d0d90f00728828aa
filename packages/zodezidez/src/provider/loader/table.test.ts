/*
 * Runs the custom loaders straight from the table, without a server or a registry. `load` builds a
 * minimal provider and set-up for an id and returns the loader's result, and `sdk` fakes an SDK
 * object whose constructors answer with their own name and the model id. The tests thus see which
 * options, variables and API a loader picks, and that a provider lacking something fails only when
 * a model is taken from it. Some cases change `process.env`, so they stub it first and the stubs
 * are undone after each test.
 */
import { resolveModelID } from "@zodezidez/core/provider/bedrock"
import type { SDK } from "@zodezidez/core/provider/sdk/object"
import { googleVertexAnthropicBaseURL } from "@zodezidez/core/provider/vertex"
import { isCredential } from "@zodezidez/core/util/child-environment"
import { afterEach, describe, expect, it, vi } from "vitest"
import { model } from "../../testing/provider.ts"
import type { Info } from "../record.ts"
import type { Setup } from "./loader.ts"
import { custom } from "./table.ts"

afterEach(() => vi.unstubAllEnvs())

interface Given extends Partial<Setup> {
  readonly options?: Info["options"]
  readonly models?: Info["models"]
}

/**
 * `models` is handed on without a copy, so a test can see what a loader deletes from it. The
 * variable `KEY` is the one that the provider names for its key, and whatever the test gives for
 * the set-up replaces the defaults.
 */
const load = (id: string, { options = {}, models = {}, ...setup }: Given = {}) => {
  const provider = { id, name: id, source: "custom", env: ["KEY"], options, models } as unknown as Info
  return custom.get(id)!(provider, { config: {}, directory: "/project", env: {}, credential: undefined, ...setup })
}

/** Tells which constructor was called with which id. */
const sdk = (...apis: ReadonlyArray<string>) =>
  Object.fromEntries(["languageModel", ...apis].map((api) => [api, (id: string) => `${api} ${id}`])) as unknown as SDK

// The prefix depends on both the region and the model. In us-east-1 Claude becomes
// "us.anthropic.claude-sonnet-4" while Llama stays as it is, and an id that already has a prefix
// gets no second one. In ap-southeast-2 the newer Claude gets "au." and the older one "apac.".
it.each([
  ["anthropic.claude-sonnet-4", "us-east-1", "us."],
  ["anthropic.claude-sonnet-4", "us-gov-west-1", ""],
  ["eu.anthropic.claude-sonnet-4", "us-east-1", ""],
  ["meta.llama3-70b", "eu-central-1", "eu."],
  ["meta.llama3-70b", "us-east-1", ""],
  ["anthropic.claude-sonnet-4", "eu-south-3", ""],
  ["anthropic.claude-haiku-4-5", "ap-southeast-2", "au."],
  ["anthropic.claude-3-5-sonnet", "ap-southeast-2", "apac."],
  ["amazon.nova-pro-v1", "ap-northeast-1", "jp."],
  ["anthropic.claude-sonnet-4", "ca-central-1", ""],
])("calls %s in %s with the prefix '%s'", (id, region, prefix) => {
  expect(resolveModelID(id, region)).toBe(prefix + id)
})

describe("the API of a model", () => {
  it.each([
    ["github-copilot", "gpt-5.1-codex", {}, "responses"],
    ["github-copilot", "gpt-5-mini", {}, "chat"],
    ["github-copilot", "gpt-4o", {}, "chat"],
    ["github-copilot", "gpt-5", { endpoint: "chat" }, "chat"],
    ["openai", "gpt-4o", {}, "responses"],
    ["azure", "mine", { useCompletionUrls: true }, "chat"],
    ["azure", "mine", {}, "responses"],
  ])("%s calls %s with %j through %s", (provider, id, { endpoint, ...options }: any, api) => {
    // Only Azure needs the resource name. Without it, its `getModel` would throw before choosing
    // an API.
    const { getModel } = load(provider, { env: { AZURE_RESOURCE_NAME: "r1" } })
    const record = model(id)
    // The endpoint belongs to the model's record, where Copilot's loader looks for it, whereas the
    // other settings are passed as options.
    expect(getModel!(sdk("chat", "responses"), id, options, { ...record, api: { ...record.api, endpoint } })).toBe(
      `${api} ${id}`,
    )
  })
})

describe("azure", () => {
  it("says which name is missing when a model is used", () => {
    // Loading must succeed even though the name is missing; the error belongs to the call below.
    const { getModel } = load("azure")
    expect(() => getModel!(sdk(), "m", {}, model("m"))).toThrow("AZURE_RESOURCE_NAME is missing")
  })

  it("builds the address of cognitive services", () => {
    const env = { AZURE_COGNITIVE_SERVICES_RESOURCE_NAME: "r1" }
    const { options } = load("azure-cognitive-services", { env })
    expect(options).toEqual({ baseURL: "https://r1.cognitiveservices.azure.com/openai/v1" })
  })
})

describe("google-vertex", () => {
  it.each([
    ["global", "aiplatform.googleapis.com"],
    ["europe-west4", "europe-west4-aiplatform.googleapis.com"],
  ])("in %s is at %s", (location, host) => {
    // The project comes from the environment and the location from the provider's options, so both
    // sources are covered.
    const { vars } = load("google-vertex", { env: { GCP_PROJECT: "p" }, options: { location } })
    expect(vars!({})).toEqual({
      GOOGLE_VERTEX_PROJECT: "p",
      GOOGLE_VERTEX_LOCATION: location,
      GOOGLE_VERTEX_ENDPOINT: host,
    })
  })

  it("has an address of its own for Claude in a group of regions", () => {
    // "global" gets no address from this function, while the group "eu" has a host with the region
    // inside its name.
    expect(googleVertexAnthropicBaseURL("p", "global")).toBeUndefined()
    expect(googleVertexAnthropicBaseURL("p", "eu")).toBe(
      "https://aiplatform.eu.rep.googleapis.com/v1/projects/p/locations/eu/publishers/anthropic/models",
    )
  })
})

it("leaves the gateway its free models without a key", () => {
  const paid = model("paid", { cost: { input: 1, output: 1, cache: { read: 0, write: 0 } } })
  // Made anew for each load, because the loader deletes from the object it is given.
  const models = () => ({ paid, free: model("free") })
  const kept = models()
  expect(load("zodezidez", { models: kept })).toMatchObject({ autoload: true, options: { apiKey: "public" } })
  // The paid model has an input price of 1 and is gone from the very object that was passed in.
  expect(Object.keys(kept)).toEqual(["free"])
  // With only paid models nothing is left after the deletion, so the provider no longer loads by
  // itself.
  expect(load("zodezidez", { models: { paid } })).toMatchObject({ autoload: false })
  // `KEY` is set, so the public key isn't used.
  expect(load("zodezidez", { models: models(), env: { KEY: "x" } })).toEqual({ autoload: true, options: {} })
})

describe("a stored key that an SDK package reads from the environment", () => {
  const name = "AWS_BEARER_TOKEN_BEDROCK"
  const stored = (key: string) => ({ credential: { type: "api" as const, key } })

  it("follows the store, and is marked as the server's own", () => {
    // Removes a variable that the machine may have set, which would otherwise outrank the stored
    // key.
    vi.stubEnv(name, undefined)
    expect(load("amazon-bedrock", stored("one"))).toMatchObject({ autoload: true, options: { region: "us-east-1" } })
    // The stored key is a bearer token, so no credential chain may stand beside it.
    expect(load("amazon-bedrock", stored("two")).options).not.toHaveProperty("credentialProvider")
    // The second load must replace the "one" that the first left in the process environment.
    expect(process.env[name]).toBe("two")
    expect(isCredential(name, "two")).toBe(true)
    // Loading without a credential withdraws the shared key. No sign of AWS credentials remains,
    // and the variable is deleted rather than left empty.
    expect(load("amazon-bedrock").autoload).toBe(false)
    expect(name in process.env).toBe(false)
  })

  // A value that the user set is neither overwritten by a stored key nor removed once that key is
  // gone.
  it("gives way to the user's own variable", () => {
    vi.stubEnv(name, "mine")
    load("amazon-bedrock", stored("one"))
    load("amazon-bedrock")
    expect(process.env[name]).toBe("mine")
  })
})

// Each row leaves out one thing more than the loader can do without, and the message must name
// exactly that. The second gateway row has both ids, so it gets as far as the check of the token.
it.each([
  ["cloudflare-workers-ai", {}, "CLOUDFLARE_ACCOUNT_ID is missing. Set it with"],
  [
    "cloudflare-ai-gateway",
    { CLOUDFLARE_ACCOUNT_ID: "a" },
    "CLOUDFLARE_GATEWAY_ID missing. Set with: export CLOUDFLARE_GATEWAY_ID=<value>",
  ],
  [
    "cloudflare-ai-gateway",
    { CLOUDFLARE_ACCOUNT_ID: "a", CLOUDFLARE_GATEWAY_ID: "g" },
    "(or CF_AIG_TOKEN) is required",
  ],
  ["snowflake-cortex", { SNOWFLAKE_ACCOUNT: "a" }, "missing credentials (SNOWFLAKE_CORTEX_TOKEN)"],
])("%s with only %j says what it lacks when a model is used", (id, env, message) => {
  const { autoload, getModel } = load(id, { env })
  expect(autoload).toBe(false)
  // `getModel` exists although the provider is unusable, since it is what carries the message.
  expect(() => getModel!(sdk(), "m", {}, model("m"))).toThrow(message)
})

it("Cloudflare takes its account and gateway from the stored credential", async () => {
  // The environment is empty by default, so account, gateway and key can come only from here.
  const credential = { type: "api", key: "k", metadata: { accountId: "a", gatewayId: "g" } } as Setup["credential"]
  const workers = load("cloudflare-workers-ai", { credential })
  expect([workers.autoload, workers.options?.apiKey, workers.vars?.({})]).toEqual([
    true,
    "k",
    { CLOUDFLARE_ACCOUNT_ID: "a" },
  ])
  const gateway = load("cloudflare-ai-gateway", { credential })
  // The fake SDK object would answer with a string. A model object shows that the loader used its
  // own gateway instead.
  expect(await gateway.getModel!(sdk(), "openai/m", {}, model("m"))).toMatchObject({ specificationVersion: "v3" })
})
