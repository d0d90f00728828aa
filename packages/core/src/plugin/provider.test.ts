// The provider plugins in a booted location: what they make of the catalogue, and what the real SDK packages then send.
// biome-ignore-all lint/suspicious/noTemplateCurlyInString: The placeholders of the catalogue look like this.
import { Effect, ManagedRuntime } from "effect"
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from "vitest"
import * as AISDK from "../aisdk.ts"
import * as Catalog from "../catalog.ts"
import { locationServices } from "../location-service-list.ts"
import * as Address from "../provider/addresses.ts"
import { BUNDLED_PROVIDERS } from "../provider/sdk/bundled.ts"
import { sdkModel } from "../testing/catalog-model.ts"
import { temporaryFolder } from "../testing/git-repository.ts"
import * as NpmRegistry from "../testing/npm-registry.ts"
import { feedOf, servicesAt } from "../testing/services.ts"
import { childEnvironment } from "../util/child-environment.ts"
import { COMPATIBLE } from "./provider/member.ts"

// Getting a Google token would otherwise need real credentials. The fixed token shows up as
// "Bearer google" in the google-vertex case below.
vi.mock("google-auth-library", () => ({
  GoogleAuth: class {
    getAccessToken = async () => "google"
  },
}))

/**
 * The smallest package that can be installed and imported: an ES module with one file, whose
 * source is the given string.
 */
const standIn = (name: string, version: string, source: string) => ({
  name,
  version,
  manifest: { type: "module", exports: "./index.js" },
  files: { "index.js": source },
})

/**
 * These packages return what they were given, so a test can compare it directly. The one named
 * "sap" reads its key from the environment only when a model is made, "other" exports a plain
 * value beside its factory, and "empty" has no factory at all.
 */
const npm = await NpmRegistry.start([
  standIn(
    "gitlab-ai-provider",
    "6.25.1",
    `export const VERSION = "6.25.1", isWorkflowModel = (id) => id === "duo-workflow-known"
     export const createGitLab = (given) => ({
       agenticChat: (id, options) => ({ kind: "agentic", id, options, given }),
       workflowChat: (id, options) => ({ kind: "workflow", id, options }),
     })`,
  ),
  standIn(
    "sap",
    "1.0.0",
    "export const createIt = (given) => (id) => ({ id, given, key: process.env.AICORE_SERVICE_KEY })",
  ),
  standIn("other", "1.0.0", "export const a = 1, createIt = ({ name }) => ({ languageModel: (id) => ({ name, id }) })"),
  standIn("empty", "1.0.0", "export const a = 1"),
])

/**
 * Each provider gets an ordinary model and the chat model that some providers can't call. The
 * default env gives it an integration, while an empty list gives it none.
 */
const entry = (id: string, name: string, api?: string, env = ["UNSET_KEY"]) => {
  const models = Object.fromEntries(["m", "gpt-5-chat-latest"].map((id) => [id, { id }]))
  return [id, { id, npm: name, api, env, models }] as const
}

/**
 * "no-integration" has the same package and address as "llmgateway" and differs only in its empty
 * env. This shows that the address alone doesn't bring the headers.
 */
const feed = Object.fromEntries([
  entry("claude", "@ai-sdk/anthropic"),
  entry("cerebras", "@ai-sdk/cerebras"),
  entry("vercel", "@ai-sdk/vercel"),
  entry("openrouter", "@openrouter/ai-sdk-provider"),
  entry("kilo", COMPATIBLE, Address.kilo()),
  entry("nvidia", COMPATIBLE, Address.nvidia()),
  entry("zenmux", COMPATIBLE, Address.zenmux()),
  entry("llmgateway", COMPATIBLE, Address.llmGateway()),
  entry("no-integration", COMPATIBLE, Address.llmGateway(), []),
  entry("like-openai", "@ai-sdk/openai"),
  entry("github-copilot", COMPATIBLE),
  entry("azure", "@ai-sdk/azure"),
  entry("azure-cognitive-services", COMPATIBLE),
  entry("cloudflare-workers-ai", COMPATIBLE),
  entry(
    "google-vertex",
    COMPATIBLE,
    "https://${GOOGLE_VERTEX_ENDPOINT}/${GOOGLE_VERTEX_PROJECT}/${GOOGLE_VERTEX_LOCATION}",
  ),
  entry("google-vertex-anthropic", "@ai-sdk/google-vertex/anthropic"),
])

/**
 * The values last until afterEach takes them back, so each test must set what it needs.
 */
const setEnvironment = (variables: Readonly<Record<string, string>>) => {
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value)
}

/**
 * All tests share this location, and with it the catalogue and the bridge. A test that depends on
 * the environment therefore has to rebuild the catalogue or ask for a fresh model.
 */
const location = ManagedRuntime.make(
  servicesAt(
    temporaryFolder({}),
    locationServices,
    feedOf(() => Effect.succeed(feed)),
  ),
)
// Waits until the catalogue is filled, so that no test meets a half-built one.
await location.runPromise(Catalog.Service.use(({ filled }) => filled.await))

// Hides what the machine running the tests has set for these providers, since a real region or key
// would change the expected addresses and headers. The pattern needs the underscore: AWS_REGION
// matches, AWSOME does not.
beforeEach(() => {
  const own = /^(AWS|AZURE|CLOUDFLARE|CF_AIG|GITLAB|GOOGLE|GCP|GCLOUD|VERTEX|AICORE|SNOWFLAKE)_/
  for (const name of Object.keys(process.env)) if (own.test(name)) vi.stubEnv(name, undefined)
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})
afterAll(() => Promise.all([location.dispose(), npm.close()]))

/**
 * Counts the models asked for across all tests; it must never be reset, or a cached model could be
 * returned.
 */
let asked = 0
/** Each model is asked for with a variant and settings of its own, so that the bridge's caches know nothing of it. */
const language = async (name: string, sdkPackage: string, body: object = {}, url?: string): Promise<any> => {
  // The variant is evaluated before the settings, so both carry the number just counted: the first
  // call has variant "1" and asked 1.
  const model = sdkModel(name, sdkPackage, { url, body, variant: `${++asked}`, settings: { asked } })
  const made = AISDK.Service.use((bridge) => bridge.language(model))
  // The bridge wraps what went wrong. Failing with the cause instead lets the tests match the
  // message of the underlying error.
  return location.runPromise(Effect.mapError(made, ({ cause }) => cause))
}

describe("the catalogue", () => {
  // The variables must be set before the reload, because the provider plugins read them while the
  // catalogue is rebuilt. Providers are keyed by id for lookup, while models stay a list so that
  // their order can be checked.
  const rebuilt = async (variables: Readonly<Record<string, string>> = {}) => {
    setEnvironment(variables)
    const catalog = await location.runPromise(Effect.tap(Catalog.Service, ({ reload }) => reload()))
    const providers = await location.runPromise(catalog.provider.all())
    return {
      providers: Object.fromEntries(providers.map((provider) => [provider.id, provider])),
      models: await location.runPromise(catalog.model.all()),
    }
  }

  it("has the headers that each provider expects", async () => {
    const { providers } = await rebuilt({ ZODEZIDEZ_WEBSITE_URL: "https://site" })
    const headers = Object.values(providers).map(({ id, request }) => [id, request.headers] as const)
    const from = { "HTTP-Referer": "https://site", "X-Title": "zodezidez" }
    // Providers without headers are dropped and the rest compared exactly, so a header on any
    // other provider, such as "no-integration", fails the test.
    expect(Object.fromEntries(headers.filter(([, each]) => Object.keys(each).length > 0))).toEqual({
      claude: { "anthropic-beta": expect.stringContaining("interleaved-thinking") },
      cerebras: { "X-Cerebras-3rd-Party-Integration": "zodezidez" },
      vercel: { "http-referer": "https://site", "x-title": "zodezidez" },
      openrouter: from,
      kilo: from,
      zenmux: from,
      nvidia: { ...from, "X-BILLING-INVOKE-ORIGIN": "ZodezIdez" },
      llmgateway: { ...from, "X-Source": "zodezidez" },
    })
  })

  it("disables the chat model where it can't be called, and invents none", async () => {
    const { models } = await rebuilt()
    // Lists each disabled model of the whole catalogue. An entry that a plugin had made up for an
    // absent provider and disabled would show up here too.
    expect(models.filter(({ enabled }) => !enabled).map(({ providerID, id }) => `${providerID}/${id}`)).toEqual(
      ["openrouter", "like-openai", "github-copilot"].map((provider) => `${provider}/gpt-5-chat-latest`),
    )
  })

  it("takes resources, accounts and projects from the environment of each rebuild", async () => {
    // With nothing set, the location falls back to us-central1 and also shapes the host, while the
    // project has no default and its placeholder stays.
    expect((await rebuilt()).providers["google-vertex"]!.api.url).toBe(
      "https://us-central1-aiplatform.googleapis.com/${GOOGLE_VERTEX_PROJECT}/us-central1",
    )
    // Two project variables are set at once to show which one wins: google-vertex takes "own",
    // google-vertex-anthropic takes "usual". The location "global" gives a host without a region
    // in front.
    const { providers } = await rebuilt({
      AZURE_RESOURCE_NAME: "r",
      AZURE_COGNITIVE_SERVICES_RESOURCE_NAME: "c",
      CLOUDFLARE_ACCOUNT_ID: "a",
      GOOGLE_VERTEX_PROJECT: "own",
      GCP_PROJECT: "usual",
      GOOGLE_VERTEX_LOCATION: "global",
    })
    expect(providers).toMatchObject({
      azure: { request: { body: { resourceName: "r" } } },
      "azure-cognitive-services": { api: { url: "https://c.cognitiveservices.azure.com/openai" } },
      "cloudflare-workers-ai": { api: { url: "https://api.cloudflare.com/client/v4/accounts/a/ai/v1" } },
      "google-vertex": { api: { url: "https://aiplatform.googleapis.com/own/global" } },
      "google-vertex-anthropic": { request: { body: { project: "usual", location: "global" } } },
    })
    // An exact comparison, unlike the one above: the body holds the project and the location and
    // nothing else.
    expect(providers["google-vertex"]!.request.body).toEqual({ project: "own", location: "global" })
  })
})

it.each([...BUNDLED_PROVIDERS.keys()])(
  "%s gives a model that can be called, and nothing is installed",
  async (name) => {
    // Counted just before, because earlier tests may have made requests to the same registry; only
    // the difference matters.
    const installs = npm.requests.length
    // One set of options for all packages: each finds the key, project, resource, account or
    // gateway that it needs among them.
    const options = { apiKey: "k", project: "p", resourceName: "r", accountId: "a", gateway: "g" }
    // "p" is the provider and "m" the model, so modelId must be "m" alone. The gateway package
    // builds its address from account and gateway, and gets no URL here.
    const model = await language("p/m", name, options, name === "ai-gateway-provider" ? undefined : "http://api")
    expect(model).toMatchObject({ specificationVersion: "v3", modelId: "m" })
    expect(npm.requests).toHaveLength(installs)
  },
)

/**
 * One request to check: what the model is made from, then what must be sent. Headers and body are
 * checked only where a case names them.
 */
interface Case {
  readonly model: string
  readonly name: string
  readonly body?: object
  readonly url?: string
  readonly env?: Readonly<Record<string, string>>
  /** The address of the request. */
  readonly to: string
  /**
   * The values may be matchers instead of strings, as for a signature that contains the current
   * date.
   */
  readonly headers?: Readonly<Record<string, unknown>>
  readonly sent?: RegExp
}

/**
 * Spread into a case before its own fields, so a case can replace the URL or the body.
 */
const api = { url: "http://api", body: { apiKey: "k" } }
const copilot = { name: "@ai-sdk/github-copilot", ...api }
const usage = /"include_usage":true/

// Where a case gives two sources for one value, the expected result shows which one wins:
// CLOUDFLARE_API_KEY beats the apiKey "k", and CLOUDFLARE_API_TOKEN beats CF_AIG_TOKEN. Some
// values are derived: with AWS_REGION "eu-west-1" the model "anthropic.claude" is asked for as
// "eu.anthropic.claude", without a region the signature names us-east-1, and " m " is sent as "m".
// The pattern with the negative lookahead matches only a body that nowhere mentions include_usage.
it.each<Case>([
  { model: "openai/m", name: "@ai-sdk/openai", ...api, to: "http://api/responses" },
  { model: "xai/m", name: "@ai-sdk/xai", ...api, to: "http://api/responses" },
  { model: "p/m", name: COMPATIBLE, ...api, to: "http://api/chat/completions", sent: usage },
  {
    model: "p/m",
    name: COMPATIBLE,
    url: "http://api",
    body: { includeUsage: false },
    to: "http://api/chat/completions",
    sent: /^(?!.*include_usage)/,
  },
  { model: "github-copilot/gpt-5.4-mini", ...copilot, to: "http://api/responses" },
  { model: "github-copilot/gpt-5-mini", ...copilot, to: "http://api/chat/completions" },
  { model: "github-copilot/gpt-5", ...copilot, body: { endpoint: "chat" }, to: "http://api/chat/completions" },
  {
    model: "azure/m",
    name: "@ai-sdk/azure",
    body: { apiKey: "k", resourceName: "r", useCompletionUrls: true },
    to: "https://r.openai.azure.com/openai/v1/chat/completions",
  },
  {
    model: "amazon-bedrock/anthropic.claude",
    name: "@ai-sdk/amazon-bedrock",
    body: { endpoint: "http://own" },
    env: { AWS_REGION: "eu-west-1", AWS_BEARER_TOKEN_BEDROCK: "t" },
    to: "http://own/model/eu.anthropic.claude/converse-stream",
    headers: { authorization: "Bearer t" },
  },
  {
    model: "amazon-bedrock/m",
    name: "@ai-sdk/amazon-bedrock/mantle",
    url: "http://api",
    env: { AWS_ACCESS_KEY_ID: "id", AWS_SECRET_ACCESS_KEY: "secret" },
    to: "http://api/responses",
    headers: { authorization: expect.stringMatching(/Credential=id\/\d+\/us-east-1/) },
  },
  {
    model: "cloudflare-workers-ai/m",
    name: COMPATIBLE,
    ...api,
    url: "http://api/${CLOUDFLARE_ACCOUNT_ID}",
    env: { CLOUDFLARE_ACCOUNT_ID: "a", CLOUDFLARE_API_KEY: "env" },
    to: "http://api/a/chat/completions",
    headers: { authorization: "Bearer env" },
  },
  {
    model: "p/m",
    name: "ai-gateway-provider",
    env: { CLOUDFLARE_API_TOKEN: "t", CF_AIG_TOKEN: "later" },
    body: { accountId: "a", gatewayId: "g", apiKey: "k", headers: { "cf-aig-metadata": '{ "team": 1 }' } },
    to: "https://gateway.ai.cloudflare.com/v1/a/g",
    headers: { "cf-aig-authorization": "Bearer t", "cf-aig-metadata": '{"team":1}' },
  },
  {
    model: "google-vertex/ m ",
    name: COMPATIBLE,
    ...api,
    to: "http://api/chat/completions",
    headers: { authorization: "Bearer google" },
    sent: /"model":"m"/,
  },
  {
    model: "google-vertex-anthropic/m",
    name: "@ai-sdk/google-vertex/anthropic",
    env: { GCP_PROJECT: "p" },
    body: { location: "eu", generateAuthToken: async () => "t" },
    to: "https://aiplatform.eu.rep.googleapis.com/v1/projects/p/locations/eu/publishers/anthropic/models/m:streamRawPredict",
  },
  {
    model: "snowflake-cortex/m",
    name: COMPATIBLE,
    ...api,
    env: { SNOWFLAKE_CORTEX_PAT: "pat" },
    to: "http://api/chat/completions",
    headers: { authorization: "Bearer pat" },
    sent: /"include_usage":true.*"max_completion_tokens":7/,
  },
])("$model through $name asks $to", async ({ model, name, body, url, env = {}, to, headers = {}, sent = /./ }) => {
  // Must come before the model is made, as keys, regions and accounts are taken from the
  // environment.
  setEnvironment(env)
  // Nothing reaches the network: the call is recorded and then rejected, which is enough to see
  // what would have been sent.
  const send = vi.spyOn(globalThis, "fetch").mockRejectedValue(new Error("Far enough"))
  const prompt = [{ role: "user", content: [{ type: "text", text: "Hi" }] }]
  const made = await language(model, name, body, url)
  // Expecting this very message proves that the package got as far as fetch and didn't fail
  // earlier, for instance over a missing key.
  await expect(made.doStream({ prompt, maxOutputTokens: 7 })).rejects.toThrow("Far enough")
  // Packages may pass headers and body in different forms. Building a Request from the recorded
  // arguments brings them into one, with header names in lower case.
  const request = new Request(...send.mock.calls[0]!)
  // The query string is cut off, so the table lists only host and path.
  expect(request.url.split("?")[0]).toBe(to)
  expect(Object.fromEntries(request.headers)).toMatchObject(headers)
  // Without a pattern of its own, a case still needs a body that isn't empty.
  expect(await request.text()).toMatch(sent)
})

// Both calls use the same package without a resource or a URL. Only the provider id differs, and
// it decides whether the missing resource is an error.
it("asks for Azure's resource only for Azure itself", async () => {
  await expect(language("azure/m", "@ai-sdk/azure")).rejects.toThrow("AZURE_RESOURCE_NAME is missing")
  expect(await language("p/m", "@ai-sdk/azure")).toMatchObject({ modelId: "m" })
})

it("puts a key of the options where the package looks, keeps it there, and from other programs", async () => {
  // The code under test writes to process.env directly. Stubbing the two key variables first makes
  // Vitest remember their former values, so afterEach can put them back and no key leaks into
  // later tests.
  setEnvironment({ AWS_BEARER_TOKEN_BEDROCK: "", AICORE_SERVICE_KEY: "", AICORE_DEPLOYMENT_ID: "d" })
  // The deployment id is set, yet the package gets no options at all as long as there is no
  // service key.
  expect((await language("sap-ai-core/m", "sap")).given).toEqual({})
  // With a key, the deployment id is passed on. The key itself is absent from the options, and the
  // package finds it in the environment instead.
  expect(await language("sap-ai-core/m", "sap", { serviceKey: "s" })).toEqual({
    id: "m",
    given: { deploymentId: "d" },
    key: "s",
  })
  // The second model has no token of its own and must not clear the one that the first put into
  // the environment.
  await language("amazon-bedrock/m", "@ai-sdk/amazon-bedrock", { bearerToken: "b" })
  await language("amazon-bedrock/m", "@ai-sdk/amazon-bedrock")
  expect(process.env.AWS_BEARER_TOKEN_BEDROCK).toBe("b")
  // Programs started from here get an environment of their own, which leaves out both keys
  // although process.env holds them at this point.
  expect(childEnvironment()).not.toHaveProperty("AWS_BEARER_TOKEN_BEDROCK")
  expect(childEnvironment()).not.toHaveProperty("AICORE_SERVICE_KEY")
})

it("serves GitLab's chat models and workflows", async () => {
  setEnvironment({ GITLAB_TOKEN: "t" })
  const gitlab = (id: string, body?: object) => language(`gitlab/${id}`, "gitlab-ai-provider", body)
  // The given flag is merged with the default one instead of replacing it, so both arrive. The
  // version in the User-Agent is the one that the installed package exports.
  expect(await gitlab("claude", { featureFlags: { duo_agent_platform: false } })).toMatchObject({
    kind: "agentic",
    given: {
      instanceUrl: "https://gitlab.com",
      apiKey: "t",
      aiGatewayHeaders: { "User-Agent": expect.stringContaining(" gitlab-ai-provider/6.25.1 (") },
      featureFlags: { duo_agent_platform_agentic_chat: true, duo_agent_platform: false },
    },
  })
  // The package itself knows this id as a workflow, so it is passed on unchanged.
  expect(await gitlab("duo-workflow-known")).toMatchObject({ kind: "workflow", id: "duo-workflow-known" })
  // The package doesn't know this id, so the model is made as the general "duo-workflow", and the
  // reference from the options is set on the result as selectedModelRef.
  expect(await gitlab("duo-workflow-new", { workflowRef: "ref", workflowDefinition: "chat" })).toMatchObject({
    id: "duo-workflow",
    selectedModelRef: "ref",
    options: { workflowDefinition: "chat" },
  })
})

it("installs any other package, which must have a factory", async () => {
  // The factory is found although another export comes before it. It receives the provider id as
  // its name, and the model comes from its languageModel method.
  expect(await language("p/m", "other")).toEqual({ name: "p", id: "m" })
  // A package that installs and loads but exports only a plain value is rejected with an error
  // that names it.
  await expect(language("p/m", "empty")).rejects.toThrow("Package empty has no provider factory export")
})
