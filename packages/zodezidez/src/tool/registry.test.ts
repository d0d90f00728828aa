import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { BUNDLED_PROVIDERS } from "@zodezidez/core/provider/sdk/bundled"
import type { Rule } from "@zodezidez/schema/v1/permission"
import type { Hooks } from "@zodezidez-ai/plugin"
import { generateText, jsonSchema, tool } from "ai"
import { Effect, Layer, Logger, Schema } from "effect"
import { describe, expect, vi } from "vitest"
import * as Agent from "../agent/agent.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Plugin from "../plugin/index.ts"
import { schema } from "../provider/transform/schema.ts"
import { folder } from "../testing/folder.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import { hooked } from "../testing/model.ts"
import { model } from "../testing/provider.ts"
import { toolContext } from "../testing/tool.ts"
import { fromTool } from "./json-schema.ts"
import * as ToolRegistry from "./registry.ts"

/**
 * No description is set, which matters to the task list below; a test that wants one spreads it
 * in.
 */
const agent = (name: string, mode: Agent.Info["mode"], permission: ReadonlyArray<Rule> = []): Agent.Info => ({
  name,
  mode,
  permission,
  options: {},
})
const build = agent("build", "primary")

/**
 * What a test may vary. Fields left out get their defaults in `run`.
 */
interface World {
  readonly flags?: Partial<RuntimeFlags.Service["Service"]>
  readonly agents?: ReadonlyArray<Agent.Info>
  readonly hooks?: Hooks
  /** Configuration directories. */
  readonly directories?: ReadonlyArray<string>
  /**
   * Passed in by a test that reads the published events, or shares one recorder between runs.
   */
  readonly events?: ReturnType<typeof recordEvents>
}

/**
 * Only the nodes listed here are replaced; the rest of the registry's graph is real. The default
 * recorder is made anew for each call, so runs share events only when a test passes its own.
 * `Layer.mock` makes methods that are not given here fail when used, and the empty logger list
 * keeps expected errors out of the test output.
 */
const run = <A, E>(
  { flags, agents = [build], hooks = {}, directories = [], events = recordEvents() }: World,
  body: (registry: ToolRegistry.Interface) => Effect.Effect<A, E>,
) =>
  Effect.flatMap(ToolRegistry.Service, body).pipe(
    Effect.provide(
      LayerNode.compile(ToolRegistry.node, [
        [
          Config.node,
          Layer.mock(Config.Service, {
            get: () => Effect.succeed({}),
            directories: () => Effect.succeed(directories),
            waitForDependencies: () => Effect.void,
          }),
        ],
        [
          Agent.node,
          Layer.mock(Agent.Service, { get: () => Effect.succeed(build), list: () => Effect.succeed(agents) }),
        ],
        [Plugin.node, Layer.succeed(Plugin.Service, hooked(hooks))],
        [RuntimeFlags.node, Layer.succeed(RuntimeFlags.Service, { client: "cli", ...flags } as never)],
        [EventV2Bridge.node, events.layer],
      ]),
    ),
    Effect.provide(Logger.layer([])),
    inInstance(folder()),
  )

/**
 * The base of each `tools` request; tests spread it and replace the agent or the model.
 */
const call = { providerID: "p", modelID: "claude-sonnet-4", agent: build }
/**
 * The ids common to all clients, in the order in which the registry must list them.
 */
const always = "bash read glob grep edit write task webfetch todowrite websearch open_browser skill apply_patch"

describe("the built-in tools", () => {
  // Joining the ids checks presence and order at once. `ids` takes no model, so `edit`, `write`
  // and `apply_patch` appear together here; `isShown` chooses between them below. Plan mode adds
  // `plan_exit` only for the terminal: the desktop and "acp" rows set the same flag without
  // getting it.
  it.live.each<readonly [string, World["flags"], string]>([
    ["a terminal", {}, `invalid question ${always}`],
    ["the desktop", { client: "desktop", experimentalPlanMode: true }, `invalid question ${always}`],
    ["a terminal that plans", { experimentalPlanMode: true }, `invalid question ${always} plan_exit`],
    ["those who ask language servers", { experimentalLspTool: true }, `invalid question ${always} lsp`],
    ["another client", { client: "acp", experimentalPlanMode: true }, `invalid ${always}`],
    ["another client that can ask", { client: "acp", enableQuestionTool: true }, `invalid question ${always}`],
  ])("for %s", ([, flags = {}, expected]) =>
    run({ flags }, (registry) => Effect.map(registry.ids(), (ids) => expect(ids.join(" ")).toBe(expected))),
  )

  it("are those that the model works with", () => {
    const shown = (modelID: string) =>
      ["edit", "write", "apply_patch", "read"].filter((id) => ToolRegistry.isShown(id, modelID))
    // A provider prefix doesn't matter, but case does: `GPT-5` below is treated like the models
    // that get `edit` and `write`.
    for (const model of ["gpt-5-codex", "openai/gpt-5"]) expect(shown(model)).toEqual(["apply_patch", "read"])
    for (const model of ["gpt-4.1", "gpt-oss-120b", "GPT-5", "claude-sonnet-4"]) {
      expect(shown(model)).toEqual(["edit", "write", "read"])
    }
  })

  it.live("say which agents take on tasks", () => {
    // Given out of order on purpose: `a` must come before `b` in the text. `build` is primary and
    // must not appear, while mode "all" counts as able to take tasks.
    const agents = [
      build,
      agent("b", "all"),
      { ...agent("a", "subagent"), description: "Does A" },
      agent("c", "subagent"),
    ]
    const deny = (pattern: string): Rule => ({ permission: "task", pattern, action: "deny" })
    return run({ agents }, ({ tools }) =>
      Effect.gen(function* () {
        // Gives only what follows the heading of the list, or undefined if the tool or the heading
        // is absent. The empty string expected for `*` therefore shows that the tool stays, with
        // no agents under its heading.
        const lines = (...rules: ReadonlyArray<Rule>) =>
          Effect.map(
            tools({ ...call, agent: agent("x", "primary", rules) }),
            (found) => found.find(({ id }) => id === "task")?.description.split("tools they have access to:\n")[1],
          )
        expect(yield* lines(deny("c"))).toBe(
          "- a: Does A\n- b: This subagent should only be called manually by the user.",
        )
        expect(yield* lines(deny("*"))).toBe("")
      }),
    )
  })
})

it.live("Plugins change how tools are shown, not how they check their arguments", () => {
  const parameters = Schema.Struct({ other: Schema.String })
  // Three ways to change a definition: another schema, a ready JSON schema, and a new description
  // together with a schema.
  const hooks: Hooks = {
    "tool.definition": ({ toolID }, output) => {
      if (toolID === "glob") output.parameters = parameters
      if (toolID === "grep") output.jsonSchema = { type: "string" }
      if (toolID === "task") Object.assign(output, { description: "New", parameters })
    },
  }
  return run({ hooks }, ({ tools }) =>
    Effect.gen(function* () {
      const shown = new Map((yield* tools(call)).map((tool) => [tool.id, tool]))
      expect(fromTool(shown.get("glob")!)).toMatchObject({ properties: { other: {} } })
      expect(fromTool(shown.get("grep")!)).toEqual({ type: "string" })
      expect(fromTool(shown.get("task")!)).toMatchObject({ properties: { other: {} } })
      // The agent list follows the plugin's text, so replacing the description doesn't lose it.
      expect(shown.get("task")!.description).toMatch(/^New\nAvailable agent types/)
      // The argument fits the schema the plugin shows, yet the call fails over `pattern`, which
      // the built-in schema still requires.
      const error = yield* Effect.flip(shown.get("glob")!.execute({ other: "" }, toolContext()))
      expect(error.message).toContain("pattern")
    }),
  )
})

describe("the user's own tools", () => {
  // Makes source text, not a tool, and hides the imported `tool` within this group. `output` is
  // inserted as code, so a string has to bring its own quotes.
  const tool = (output: string) => `{ description: "d", args: {}, execute: async () => ${output} }`

  it.live("are the exports of their files, and come after the built-in ones and before those of plugins", () => {
    // Both `tool` and `tools` are searched, and TypeScript loads too. Three things must be left
    // out: `helper`, which has no `execute`, a file in a nested folder, and a file outside the two
    // folders.
    const directory = folder({
      "tools/deploy.js": `export default ${tool(`"done"`)}
        export const rollback = ${tool(`({ output: "back", title: "t", metadata: { a: 1, truncated: 5 } })`)}
        export const helper = { description: "d" }`,
      "tool/.read.ts": `const text: string = "own"; export default ${tool("text")}`,
      "tools/below/no.js": `export default ${tool(`""`)}`,
      "no.js": `export default ${tool(`""`)}`,
    })
    const hooks: Hooks = { tool: { read: { description: "", args: {}, execute: async () => "plugin" } } }
    return run({ directories: [directory], hooks }, ({ all, named }) =>
      Effect.gen(function* () {
        const tools = (yield* all()).slice(-4)
        // A default export takes the name of its file, and a named one adds its own: `deploy` and
        // `deploy_rollback`. The plugin's `read` comes last.
        expect(tools.map(({ id }) => id)).toEqual([".read", "deploy", "deploy_rollback", "read"])
        // A returned string becomes the output under an empty title. An object keeps its title and
        // metadata, except that its `truncated: 5` is replaced by the registry's own value.
        expect(yield* Effect.forEach(tools, ({ execute }) => execute({}, toolContext()))).toEqual([
          { title: "", output: "own", metadata: { truncated: false } },
          { title: "", output: "done", metadata: { truncated: false } },
          { title: "t", output: "back", metadata: { a: 1, truncated: false } },
          { title: "", output: "plugin", metadata: { truncated: false } },
        ])
        // `all` lists both tools called `read`, but the name leads to the built-in one: the
        // plugin's has an empty description.
        expect((yield* named()).read.description).not.toBe("")
      }),
    )
  })

  it.live("are left out when they can't be loaded, and read again when they have changed", () => {
    const directory = folder({ "tools/a.js": `export default ${tool(`"old"`)}`, "tools/b.js": "import 'missing'" })
    const events = recordEvents()
    // An effect, not a result: each `yield*` below builds the registry again and reads the files
    // anew. The broken `b.js` is left out, so the last tool is the one from `a.js`.
    const output = run({ directories: [directory], events }, ({ all }) =>
      Effect.flatMap(all(), (tools) => tools.at(-1)!.execute({}, toolContext())),
    )
    return Effect.gen(function* () {
      expect((yield* output).output).toBe("old")
      const file = join(directory, "tools/b.js")
      // Compared before the second run, which uses the same recorder. One event names the broken
      // file, and its neighbour still loads.
      expect(events.published).toEqual([
        ["session.error", { error: { name: "UnknownError", data: { message: expect.stringContaining(file) } } }],
      ])
      // The path stays the same, and a plain `import()` of it would give back the module already
      // in memory.
      writeFileSync(join(directory, "tools/a.js"), `export default ${tool(`"new"`)}`)
      expect((yield* output).output).toBe("new")
    })
  })

  it.live("ask like the others, and fail with their own errors", () => {
    // `ask` is a promise here, so a refusal rejects it and the `throw` below is never reached.
    const execute: NonNullable<Hooks["tool"]>[string]["execute"] = async ({ text }, { ask, directory }) => {
      // As plain JavaScript may have it.
      await ask({ permission: "own", patterns: [directory] } as unknown as Parameters<typeof ask>[0])
      throw new TypeError(text)
    }
    return run({ hooks: { tool: { own: { description: "", args: {}, execute } } } }, ({ all }) =>
      Effect.gen(function* () {
        const own = (yield* all()).at(-1)!
        const refused = new Error("no")
        const failure = (context: Parameters<typeof toolContext>[0]) =>
          Effect.flip(own.execute({ text: "broken" }, toolContext(context)))
        const ask = vi.fn(() => Effect.fail(refused))
        // `toBe` demands the very same error object: it passes through the plugin's promise and
        // back without being wrapped.
        expect(yield* failure({ ask })).toBe(refused)
        // The plugin gave neither `always` nor `metadata`; the registry fills them in.
        expect(ask).toHaveBeenCalledWith(expect.objectContaining({ permission: "own", always: [], metadata: {} }))
        // The default context lets the request pass, so the tool gets as far as its own error.
        expect(yield* failure({})).toEqual(new TypeError("broken"))
      }),
    )
  })
})

describe("every SDK package that comes with the server sends all built-in tools", () => {
  // One only wraps models of the others, and one serves models without tools.
  const [wrapper, withoutTools] = ["ai-gateway-provider", "@ai-sdk/perplexity"]
  // One object for all SDKs, each of which picks the settings it knows. The values are dummies,
  // and the auth client hands out a token without any sign-in.
  const settings = {
    ...{ name: "provider", apiKey: "key", baseURL: "http://127.0.0.1:9/v1", region: "us-east-1" },
    ...{ accessKeyId: "id", secretAccessKey: "secret", project: "project", location: "global", resourceName: "name" },
    googleAuthOptions: { authClient: { getAccessToken: async () => ({ token: "token" }) } },
  }

  it.live.each([...BUNDLED_PROVIDERS].filter(([npm]) => npm !== wrapper))("%s", ([npm, load]) =>
    run({ flags: { client: "desktop" } }, (registry) =>
      Effect.gen(function* () {
        const sent: Array<string> = []
        // Keeps the body and contacts no server. The status 400 makes `generateText` fail once the
        // request has been written, which is all the test needs.
        const fetch = async (_: unknown, init?: { readonly body?: unknown }) => {
          sent.push(String(init?.body))
          return new Response("{}", { status: 400 })
        }
        const sdk = (yield* Effect.promise(load))({ ...settings, fetch })
        // Both the list of tools and the form of their schemas can depend on the model, so each
        // SDK is tried with three of them.
        for (const id of ["gemini-3-pro", "gpt-5", "mistral-large"]) {
          const listed = yield* registry.tools({ ...call, modelID: id })
          const tools = listed.map((each) => [
            each.id,
            tool({ inputSchema: jsonSchema(schema(model(id, { npm }), fromTool(each))) }),
          ])
          const request = {
            model: sdk.languageModel(id),
            prompt: "Hello",
            tools: Object.fromEntries(tools),
            maxRetries: 0,
          }
          // The failure is expected, and `flip` makes it the value; a call that succeeded would
          // fail the test.
          const error = yield* Effect.flip(
            Effect.tryPromise({ try: () => generateText(request), catch: (error) => error }),
          )
          // `pop` empties the list, so a body can't be mistaken for that of the next model. If
          // nothing was sent, the error's text is compared instead, and the failed assertion then
          // shows why.
          expect(sent.pop() ?? String(error)).toContain(npm === withoutTools ? "Hello" : "open_browser")
        }
      }),
    ),
  )
})
