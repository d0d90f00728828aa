import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import * as ModelFeed from "@zodezidez/core/model-feed"
import * as Npm from "@zodezidez/core/npm"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { jsonSchema, streamText, type TextStreamPart, type ToolSet, tool } from "ai"
import { Effect, Layer, Logger } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import type * as Auth from "../auth/index.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as Plugin from "../plugin/index.ts"
import { adapterState, toLLMEvents } from "../session/llm/ai-sdk.ts"
import * as ModelServer from "../testing/model-server.ts"
import * as Provider from "./provider.ts"

let directory: string
let models: ModelServer.ModelServer
beforeEach(async () => {
  directory = realpathSync(mkdtempSync(join(tmpdir(), "project-")))
  models = await ModelServer.start()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await models.close()
})

interface World {
  readonly config?: object
  readonly feed?: () => unknown
  readonly plugins?: ReadonlyArray<Plugin.Hooks>
  readonly credentials?: Readonly<Record<string, Auth.Info>>
}

/** Runs a task in a server of its own, as a request for the directory, and gives the log beside the result. */
const inProject = <A, E>(world: World, task: Effect.Effect<A, E, Provider.Service>) => {
  const { config = {}, feed = () => ({}), plugins = [], credentials = {} } = world
  writeFileSync(join(directory, "zodezidez.json"), JSON.stringify(config))
  vi.stubEnv("ZODEZIDEZ_AUTH_CONTENT", JSON.stringify(credentials))
  const log: Array<string> = []
  return task.pipe(
    Effect.provideService(InstanceRef, { directory, worktree: directory, project: { id: "global" } as any }),
    Effect.provide(
      Layer.fresh(
        LayerNode.compile(Provider.node, [
          [Npm.node, Layer.mock(Npm.Service, { install: () => Effect.void })],
          [
            ModelFeed.node,
            Layer.mock(ModelFeed.Service, { get: () => Effect.sync(feed as () => ModelFeed.Catalogue) }),
          ],
          [
            Plugin.node,
            Layer.mock(Plugin.Service, {
              list: () => Effect.succeed(plugins),
              trigger: (_, __, output) => Effect.succeed(output),
            }),
          ],
        ]),
      ),
    ),
    Effect.provide(Logger.layer([Logger.make(({ message }) => void log.push(JSON.stringify(message)))])),
    Effect.map((result) => ({ result, log: log.join("\n") })),
  )
}

/** One provider of the user's own, with one model. */
const local = (options: object = {}) => ({
  provider: {
    local: { name: "Local", options: { baseURL: models.url, apiKey: "secret", ...options }, models: { m: {} } },
  },
})

const language = Effect.gen(function* () {
  const provider = yield* Provider.Service
  const { providerID, modelID } = yield* provider.defaultModel()
  return yield* provider.getLanguage(yield* provider.getModel(providerID, modelID))
})

/** Calls a model through the SDK and gives the events of the session engine. */
const call = (model: Provider.LanguageModel, abortSignal?: AbortSignal) =>
  Effect.gen(function* () {
    const { fullStream } = streamText({
      model,
      prompt: "Hello",
      tools: { read: tool({ inputSchema: jsonSchema({ type: "object" }) }) },
      maxRetries: 0,
      onError: () => {},
      ...(abortSignal && { abortSignal }),
    })
    const state = adapterState()
    const parts = yield* Effect.tryPromise({ try: () => Array.fromAsync(fullStream), catch: (error) => error })
    return (yield* Effect.forEach(parts, (part) => toLLMEvents(state, part as TextStreamPart<ToolSet>))).flat()
  })

it.live("streams text, reasoning and a tool call of a configured provider", () =>
  Effect.gen(function* () {
    models.reply([
      { reasoning: "I should " },
      { reasoning: "look." },
      { text: "Let me " },
      { text: "see." },
      { tool: "read", input: { path: "a.ts" }, id: "call_1" },
    ])
    const { result: events } = yield* inProject({ config: local() }, Effect.flatMap(language, call))
    const usage = { inputTokens: 10, outputTokens: 5 }
    expect(events).toMatchObject([
      { type: "step-start" },
      { type: "reasoning-start" },
      { type: "reasoning-delta", text: "I should " },
      { type: "reasoning-delta", text: "look." },
      { type: "reasoning-end" },
      { type: "text-start" },
      { type: "text-delta", text: "Let me " },
      { type: "text-delta", text: "see." },
      { type: "tool-input-start", id: "call_1", name: "read" },
      { type: "tool-input-delta", id: "call_1" },
      { type: "tool-input-delta", id: "call_1" },
      { type: "text-end" },
      { type: "tool-input-end", id: "call_1" },
      { type: "tool-call", id: "call_1", name: "read", input: { path: "a.ts" } },
      { type: "step-finish", reason: "tool-calls", usage },
      { type: "finish", reason: "tool-calls", usage },
    ])
    expect(models.requests).toMatchObject([
      {
        path: "/v1/chat/completions",
        headers: { authorization: "Bearer secret", "x-velto-platform": "cli", "x-velto-cli-version": "local" },
        body: { model: "m", stream: true, stream_options: { include_usage: true } },
      },
    ])
  }),
)

describe("a call that goes wrong", () => {
  const fail = (options: object, abortSignal?: AbortSignal) =>
    Effect.map(
      inProject({ config: local(options) }, Effect.flip(Effect.flatMap(language, (model) => call(model, abortSignal)))),
      ({ result }) => result,
    )

  it.live("tells the provider's status, headers and words", () =>
    Effect.gen(function* () {
      models.refuse({ status: 429, headers: { "retry-after": "7" }, body: { error: { message: "Slow down" } } })
      expect(yield* fail({})).toMatchObject({
        statusCode: 429,
        message: "Slow down",
        responseHeaders: { "retry-after": "7" },
      })
    }),
  )

  it.live("ends when the connection breaks", () =>
    Effect.gen(function* () {
      models.reply([{ text: "Half a" }, { cut: true }])
      expect(yield* fail({})).toMatchObject({ isRetryable: true, cause: { message: "terminated" } })
    }),
  )

  it.live.each([
    {
      option: "chunkTimeout",
      steps: [{ text: "Half a" }],
      error: { cause: new Provider.ResponseStreamError("SSE read timed out") },
    },
    { option: "timeout", steps: [{ text: "Half a" }], error: { name: "TimeoutError" } },
  ])("ends when the server stalls for longer than $option", ({ option, steps, error }) =>
    Effect.gen(function* () {
      models.reply([...steps, { pause: Number.POSITIVE_INFINITY }])
      expect(yield* fail({ [option]: 100 })).toMatchObject(error)
      yield* waitFor(() => expect(models.requests.filter(({ isAborted }) => !isAborted)).toEqual([]))
    }),
  )
})

const feedModel = (id: string, traits: object = {}) => ({
  id,
  name: id,
  limit: { context: 1000, output: 100 },
  ...traits,
})
const feedProvider = (
  id: string,
  env: ReadonlyArray<string>,
  ...models: ReadonlyArray<ReturnType<typeof feedModel>>
) => ({
  [id]: {
    id,
    name: id,
    env,
    npm: `@ai-sdk/${id}`,
    models: Object.fromEntries(models.map((model) => [model.id, model])),
  },
})
const catalogue = {
  ...feedProvider(
    "openai",
    ["OPENAI_API_KEY"],
    feedModel("gpt-5"),
    feedModel("gpt-5-mini"),
    feedModel("gpt-5-chat-latest"),
  ),
  ...feedProvider(
    "anthropic",
    ["CLAUDE_KEY", "CLAUDE_ACCOUNT"],
    feedModel("claude", { status: "alpha" }),
    feedModel("old", { status: "deprecated" }),
  ),
  ...feedProvider("mistral", ["MISTRAL_KEY"], feedModel("m")),
}
const feed = () => catalogue

/** What the registry holds, as short as a test can read it. */
const listed = Effect.map(Provider.use.list(), (providers) =>
  Object.values(providers).map(({ id, source, key, models }) => [id, source, key, Object.keys(models).join(" ")]),
)

describe("the registry", () => {
  const key = (key: string) => ({ type: "api" as const, key })

  it.live.each<{ name: string; world: World; providers: ReadonlyArray<unknown> }>([
    { name: "is empty without any key", world: {}, providers: [] },
    {
      name: "takes keys of the environment, then of the store",
      world: { credentials: { mistral: key("stored"), openai: key("stored") } },
      providers: [
        ["openai", "api", "stored", "gpt-5 gpt-5-mini"],
        ["anthropic", "env", undefined, "claude"],
        ["mistral", "api", "stored", "m"],
      ],
    },
    {
      name: "takes a provider that a plugin can sign in to, also when that needs no options",
      world: {
        credentials: { mistral: { type: "oauth", refresh: "r", access: "a", expires: 0 } },
        plugins: [{ auth: { provider: "mistral", methods: [], loader: async () => undefined as never } }],
      },
      providers: [
        ["openai", "env", "from-env", "gpt-5 gpt-5-mini"],
        ["anthropic", "env", undefined, "claude"],
        ["mistral", "custom", undefined, "m"],
      ],
    },
    {
      name: "leaves out what is disabled",
      world: { config: { disabled_providers: ["openai"] } },
      providers: [["anthropic", "env", undefined, "claude"]],
    },
    {
      name: "keeps what is enabled, and the models that the user wants",
      world: {
        config: {
          enabled_providers: ["openai"],
          provider: { openai: { blacklist: ["gpt-5"] }, mistral: {} },
        },
      },
      providers: [["openai", "config", "from-env", "gpt-5-mini"]],
    },
  ])("$name", ({ world, providers }) =>
    Effect.gen(function* () {
      if (providers.length > 0) {
        vi.stubEnv("OPENAI_API_KEY", "from-env")
        vi.stubEnv("CLAUDE_ACCOUNT", "from-env")
        vi.stubEnv("ZODEZIDEZ_ENABLE_EXPERIMENTAL_MODELS", "1")
      }
      const { result } = yield* inProject({ feed, ...world }, listed)
      expect(result).toEqual(providers)
    }),
  )

  it.live("goes on without what a plugin fails to add, and keeps what another one does", () =>
    Effect.gen(function* () {
      const refuse = () => Promise.reject(new Error("no luck"))
      const plugins: ReadonlyArray<Plugin.Hooks> = [
        { provider: { id: "openai", models: ({ models }) => ({ renamed: models["gpt-5"]!, broken: {} as any }) } },
        { provider: { id: "openai", models: refuse }, auth: { provider: "openai", methods: [], loader: refuse } },
        {
          auth: {
            provider: "openai",
            methods: [],
            loader: async (getAuth) => ({ token: ((await getAuth()) as { access: string }).access }),
          },
        },
      ]
      const credentials = { openai: { type: "oauth" as const, refresh: "r", access: "fresh", expires: 0 } }
      const { result, log } = yield* inProject({ feed, plugins, credentials }, Provider.use.getProvider("openai"))
      expect(result).toMatchObject({ source: "custom", options: { token: "fresh", headerTimeout: 300_000 } })
      expect(Object.values(result!.models).map(({ id, api }) => [id, api.id])).toEqual([["renamed", "gpt-5"]])
      expect(log).toMatch(/plugin models hook failed.*no luck/)
      expect(log).toMatch(/plugin auth loader failed.*no luck/)
    }),
  )

  it.live.each<readonly [string, string, string]>([
    ["xai", "grok-4", "@ai-sdk/xai"],
    ["github-copilot", "gpt-5", "@ai-sdk/github-copilot"],
  ])("calls %s as its models want, also with the key in its options", ([id, model, npm]) =>
    Effect.gen(function* () {
      const provider = { [id]: { npm, options: { baseURL: models.url, apiKey: "secret" }, models: { [model]: {} } } }
      models.refuse({ status: 400, body: {} })
      yield* Effect.exit(
        inProject(
          { config: { provider } },
          Effect.flatMap(language, (each) => call(each)),
        ),
      )
      expect(models.requests).toMatchObject([{ path: "/v1/responses", headers: { authorization: "Bearer secret" } }])
    }),
  )

  it.live("is built anew once the catalogue has arrived, and only then", () =>
    Effect.gen(function* () {
      vi.stubEnv("OPENAI_API_KEY", "from-env")
      let arrived: unknown = {}
      let builds = 0
      const count = ({ models }: Provider.Info) => {
        builds++
        return models
      }
      const plugins = [{ provider: { id: "openai", models: count } }] as ReadonlyArray<Plugin.Hooks>
      const { result } = yield* inProject(
        { config: local(), feed: () => arrived, plugins },
        Effect.gen(function* () {
          const before = yield* listed
          arrived = catalogue
          const [after] = yield* Effect.all([listed, listed, listed], { concurrency: "unbounded" })
          arrived = feedProvider("mistral", [])
          return [before, after, yield* listed].map((providers) => providers.map(([id]) => id))
        }),
      )
      expect(result).toEqual([["local"], ["openai", "local"], ["openai", "local"]])
      expect(builds).toBe(1)
    }),
  )
})

describe("the default model", () => {
  const recent = join(Global.Path.state, "model.json")
  const use = (providerID: string, modelID: string) => ({ providerID, modelID })
  const configured = { provider: { local: { models: { m: {} } } } }
  afterEach(() => rmSync(recent, { force: true }))

  it.live.each([
    { name: "is the user's choice, whatever it is", config: { model: "x/y/z" }, expected: use("x", "y/z") },
    { name: "is the last one used that is still there", config: configured, used: true, expected: use("mistral", "m") },
    { name: "comes from a configured provider", config: configured, expected: use("local", "m") },
    { name: "is the best of the first provider", config: {}, expected: use("openai", "gpt-5-mini") },
    {
      name: "is none of the others when what the user configured is gone",
      config: { provider: { gone: {} } },
      expected: { message: "No providers are available" },
    },
  ])("$name", ({ config, used, expected }) =>
    Effect.gen(function* () {
      vi.stubEnv("OPENAI_API_KEY", "k")
      vi.stubEnv("MISTRAL_KEY", "k")
      if (used) writeFileSync(recent, JSON.stringify({ recent: [1, use("openai", "gone"), use("mistral", "m")] }))
      const found = Effect.catch(Provider.use.defaultModel(), Effect.succeed)
      expect((yield* inProject({ config, feed }, found)).result).toMatchObject(expected)
    }),
  )
})

it.live("a model that is not there is answered with the nearest ones", () =>
  Effect.gen(function* () {
    vi.stubEnv("OPENAI_API_KEY", "k")
    const { result } = yield* inProject({ feed }, Effect.flip(Provider.use.getModel("openai", "mini-gpt")))
    expect(result.message).toBe("Model not found: openai/mini-gpt. Did you mean: gpt-5-mini, gpt-5?")
  }),
)
