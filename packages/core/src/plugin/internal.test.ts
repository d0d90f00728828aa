// What a location's registries hold after the boot, from real files.
import { join } from "node:path"
import { Effect, Layer, type Scope } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import * as Agent from "../agent.ts"
import * as Catalog from "../catalog.ts"
import * as Command from "../command.ts"
import * as LayerNode from "../effect/layer-node.ts"
import * as Event from "../event.ts"
import { Path } from "../global.ts"
import * as Integration from "../integration.ts"
import { type LocationServices, locationServices } from "../location-service-list.ts"
import * as ModelFeed from "../model-feed.ts"
import { evaluate } from "../permission/rules.ts"
import * as Plugin from "../plugin.ts"
import * as Reference from "../reference.ts"
import * as Skill from "../skill.ts"
import { temporaryFolder, writeFiles } from "../testing/git-repository.ts"
import { feedOf, recordLogs, servicesAt } from "../testing/services.ts"
import { limits } from "../util/rule-limits.ts"

// Some tests set environment variables that the services read. Left in place, they would change
// the outcome of later tests.
afterEach(() => vi.unstubAllEnvs())

/**
 * A test body yields effects that may use any service of the location, publish events and register
 * finalizers. Their errors are untyped, so a failing effect rejects the promise of the test.
 */
type Body = (place: {
  directory: string
  logs: Array<string>
}) => Generator<Effect.Effect<any, any, LocationServices | Event.Service | Scope.Scope>, void, any>

/**
 * Writes the files into a temporary folder, starts the services of a location there and runs the
 * body inside a scope that closes when it ends. The feed is passed as a function, so that a test
 * can change what it answers between two readings.
 */
const boot = (
  files: Record<string, string | object>,
  body: Body,
  feed: () => Effect.Effect<unknown> = () => Effect.succeed({}),
) => {
  // Text is written as it stands, which lets a test supply Markdown or broken JSON. Objects become
  // JSON.
  const texts = Object.entries(files).map(([name, each]) => [
    name,
    typeof each === "string" ? each : JSON.stringify(each),
  ])
  const directory = temporaryFolder(Object.fromEntries(texts))
  const { logs, layer } = recordLogs()
  const services = servicesAt(directory, LayerNode.group([locationServices, Event.node]), feedOf(feed))
  // The log layer lies beneath the services, so messages from their start are recorded as well as
  // those from the body.
  return Effect.runPromise(
    Effect.provide(Effect.scoped(Effect.gen(() => body({ directory, logs }))), Layer.provideMerge(services, layer)),
  )
}

/**
 * The text gets a line break at its end. A skill keeps it in its content, while the prompts of
 * agents and the templates of commands are expected without it.
 */
const markdown = (settings: string, text = "") => `---\n${settings}\n---\n${text}\n`
/**
 * Keeps the order of the list for ids such as these, and the test of agent order relies on that.
 */
const byId = <A extends { readonly id: string }>(list: ReadonlyArray<A>) =>
  Object.fromEntries(list.map((each) => [each.id, each]))

it("gives the built-in agents their rules", () =>
  boot({}, function* () {
    const agents = byId(yield* (yield* Agent.Service).all())
    // Each case reads agent, action, resource and expected effect, parted by single spaces, so no
    // part may contain a space itself.
    const cases = [
      ...["build bash ls allow", "build read config/.env.local ask", "build read a/.env.example allow"],
      ...[
        "build plan_exit * deny",
        "build external_directory /etc/* ask",
        `build external_directory ${Path.tmp}/a allow`,
      ],
      ...[
        "plan edit docs/a.txt deny",
        "plan edit .zodezidez/plans/a.md allow",
        "plan edit /b/.zodezidez/plans/a.md deny",
      ],
      ...["explore bash ls deny", "explore read .env allow", "explore external_directory /etc/* ask"],
      ...["general todowrite * deny", "general question * deny", "title read a deny"],
    ]
    for (const line of cases) {
      const [agent, action, resource, effect] = line.split(" ")
      // The case is passed as the message, since a bare "ask" or "deny" would not tell which of
      // them failed.
      expect(evaluate(action!, resource!, agents[agent!]!.permissions).effect, line).toBe(effect)
    }
    expect(agents.explore!.system).not.toMatch(/bash/i)
  }))

// A rule that allows everything to all agents comes from the configuration, after the built-in
// ones. By order alone it would undo the edit denials of plan and explore, so this shows that
// denials made with "limits" withstand it. A rule of the agent's own does get through: plan asks
// for "docs/a.txt".
it("rules for all agents don't let plan and explore edit, unless their own do", () => {
  const all = { action: "*", resource: "*", effect: "allow" }
  const own = { action: "edit", resource: "docs/*", effect: "ask" }
  return boot({ "zodezidez.json": { permissions: [all], agents: { plan: { permissions: [own] } } } }, function* () {
    const agents = byId(yield* (yield* Agent.Service).all())
    // One row for each file and one column for each agent, so the second row reads: for
    // "docs/a.txt" build allows, plan asks and explore denies.
    const effects = ["a.ts", "docs/a.txt", ".zodezidez/plans/a.md"].map((file) =>
      ["build", "plan", "explore"].map((name) => evaluate("edit", file, agents[name]!.permissions).effect),
    )
    expect(effects).toEqual([
      ["allow", "deny", "deny"],
      ["allow", "ask", "deny"],
      ["allow", "allow", "deny"],
    ])
  })
})

it("lays documents and Markdown files over the built-in agents", () => {
  const secrets = { action: "read", resource: "~/secrets/*", effect: "deny" }
  const own = { action: "bash", resource: "~/x", effect: "ask" }
  // Two documents and several folders meet here. The first document disables build and the second
  // sets it up again. The Markdown files cover a nested agent, a mode, a nested mode that is not
  // picked up, an empty file that yields no agent, and one with an invalid number of steps.
  const files = {
    "zodezidez.json": {
      default_agent: "title",
      permissions: [secrets],
      agents: { build: { disabled: true }, general: { model: "p/a/b", variant: "high" }, explore: { variant: "high" } },
    },
    ".zodezidez/zodezidez.json": {
      agents: { build: { permissions: [own], mode: "subagent" }, general: { model: "q/c" } },
    },
    ".zodezidez/agents/docs/writer.md": markdown("temperature: 0.2\nseed: 7\ntools:\n  write: false", "Write."),
    ".zodezidez/modes/focus.md": markdown("mode: subagent"),
    ".zodezidez/mode/sub/deep.md": "Not found.",
    ".zodezidez/agent/empty.md": "",
    ".zodezidez/agent/broken.md": markdown("steps: hunter2"),
  }
  return boot(files, function* ({ directory, logs }) {
    const service = yield* Agent.Service
    const agents = byId(yield* service.all())
    const expanded = { ...secrets, resource: `${Path.home}/secrets/*` }
    // The five skipped are plan, general, explore, compaction and title. Build was removed and
    // made anew, so it now comes after "summary" instead of first.
    expect(Object.keys(agents).slice(5)).toEqual(["summary", "build", "docs/writer", "focus"])
    // Nothing of the built-in build is left: no description, no system prompt and no default
    // rules. The home folder is filled in for the "read" rule, but the "~" in the "bash" rule
    // stays as written.
    expect(agents.build).toEqual({
      ...Agent.Info.empty(Agent.defaultID),
      mode: "subagent",
      permissions: [expanded, ...limits([own])],
    })
    expect(agents.plan!.permissions.at(-1)).toEqual(expanded)
    // The second document changes the model of general from "p/a/b" to "q/c", and the variant from
    // the first one stays. For explore a variant without a model yields no model at all.
    expect([agents.general!.model, agents.explore!.model]).toEqual([
      { providerID: "q", id: "c", variant: "high" },
      undefined,
    ])
    // A setting that is not known, such as "seed", ends up in the request body beside the
    // temperature. Switching off the "write" tool becomes a denial of "edit".
    expect(agents["docs/writer"]).toMatchObject({
      system: "Write.",
      request: { body: { temperature: 0.2, seed: 7 } },
      permissions: [expanded, { action: "edit", resource: "*", effect: "deny" }],
    })
    // A file in the "modes" folder gives a primary agent, even though its own settings say
    // "subagent".
    expect(agents.focus).toMatchObject({ mode: "primary", system: "" })
    // The configured default is hidden, and "build" is a subagent.
    expect((yield* service.select()).id).toBe("plan")
    // An empty id counts as a choice that matches no agent and does not fall back to the default.
    expect(yield* service.select("")).toEqual({ id: "", info: undefined })
    // The exact list also shows that the empty file and the nested mode are passed over without a
    // message.
    expect(logs).toEqual([expect.stringContaining(join(directory, ".zodezidez/agent/broken.md"))])
    expect(logs.join()).not.toContain("hunter2")
  })
})

it("lays configured commands over the built-in ones", () =>
  boot(
    {
      "zodezidez.json": { commands: { review: { template: "Mine", model: "p/m", variant: "v" } } },
      ".zodezidez/commands/git/commit.md": markdown("agent: plan", "Commit."),
      ".zodezidez/command/empty.md": "",
    },
    function* ({ directory }) {
      // Fields merge one by one: "review" gets a new template and a model but keeps "subtask" from
      // the built-in command. Unlike an empty agent file, an empty command file does count, and
      // gives an empty template.
      expect(yield* (yield* Command.Service).list()).toMatchObject([
        { name: "init", template: expect.stringContaining(directory) },
        { name: "review", template: "Mine", subtask: true, model: { providerID: "p", id: "m", variant: "v" } },
        { name: "empty", template: "" },
        { name: "git/commit", template: "Commit.", agent: "plan" },
      ])
    },
  ))

it("finds skills and references, and keeps the skills until a refresh", () =>
  boot(
    {
      ".zodezidez/zodezidez.json": {
        skills: ["./more"],
        references: {
          docs: "./docs",
          "a b": "./x",
          lib: { path: "~/lib", hidden: true },
          odd: { repository: "a/b", branch: "-x" },
        },
      },
      ".zodezidez/skill/a.md": markdown("name: x\nslash: true", "First"),
      ".zodezidez/skill/b.md": "Plain",
      ".zodezidez/skill/c.md": markdown("description:"),
      ".zodezidez/skills/nameless/SKILL.md": "No name",
      "more/deep/SKILL.md": markdown("name: x", "Second"),
    },
    function* ({ directory }) {
      const skills = yield* Skill.Service
      const list = yield* skills.list()
      // Three skills remain. Of the two named "x" the one from "more" wins, "b" takes its name
      // from its file, and both the file with an empty description and the nameless SKILL.md are
      // left out. The path "./more" was resolved against the project folder, not the folder of the
      // document that names it.
      expect(list).toMatchObject([{ name: "customize-zodezidez" }, { name: "x", content: "Second\n" }, { name: "b" }])
      // The pattern "c*" matches "customize-zodezidez", the first in the list, so the rest is what
      // the agent may use.
      expect(Skill.available(list, { permissions: [{ action: "skill", resource: "c*", effect: "deny" }] })).toEqual(
        list.slice(1),
      )
      writeFiles(directory, { "more/late.md": "Late" })
      // The new file is on disk already, but the list is still the one read before. After the
      // refresh it has four entries.
      expect(yield* skills.list()).toHaveLength(3)
      expect(yield* Effect.andThen(skills.refresh(), skills.list())).toHaveLength(4)
      // Here "./docs" is resolved against the folder of the document, unlike the skill path above.
      // The name with a space and the branch that starts with a dash are both dropped.
      expect(yield* (yield* Reference.Service).list()).toMatchObject([
        { name: "docs", path: join(directory, ".zodezidez/docs") },
        { name: "lib", path: join(Path.home, "lib"), hidden: true },
      ])
    },
  ))

/**
 * The expected form of a price. With a size it carries a context tier, so prices(2, 9) is an input
 * price of 2 for the tier of size 9. Without one the tier is left out.
 */
const prices = (input: number, size?: number) => ({
  ...{ input, output: 0, cache: { read: 0, write: 0 } },
  ...(size && { tier: { type: "context", size } }),
})

it("builds the catalogue from the feed, the configuration and the generated variants", () => {
  // A mode of a model becomes a model of its own, "m-fast". It replaces the base price (1 by 5)
  // and the one above 200,000 (3 by 6), and keeps the tier of size 9 at 2.
  const fast = { cost: { input: 5, context_over_200k: { input: 6 } }, provider: { body: { speed: "fast" } } }
  const cost = { input: 1, tiers: [{ input: 2, tier: { type: "context", size: 9 } }], context_over_200k: { input: 3 } }
  const m = {
    id: "m",
    name: "M",
    release_date: "2026-01-01",
    cost,
    limit: { context: 9, output: 1 },
    experimental: { modes: { fast } },
  }
  const feed = {
    open: { id: "open", name: "Open", env: [], npm: "sdk", api: "https://open", models: { m, odd: null } },
    locked: {
      id: "locked",
      name: "Locked",
      env: ["LOCKED_KEY"],
      models: { new: { id: "new", release_date: "2027-01-01" } },
    },
  }
  // The api id "GLM-5p2" is what brings the generated variants, as the key "glm" has no version.
  // Generated ones come first, the configured body is laid over "max", and "low", which is not
  // generated, follows at the end.
  const glm = {
    api: { id: "GLM-5p2", type: "aisdk", package: "@ai-sdk/openai-compatible" },
    variants: [{ id: "low" }, { id: "max", body: { own: true } }],
    cost: { input: 1, output: 0 },
  }
  const providers = {
    open: {
      request: { body: { baseURL: "https://mine", a: 1 } },
      models: { m: { limit: { output: 2 } }, glm, off: { disabled: true } },
    },
    own: { env: ["OWN_KEY"], name: "A first" },
    served: { api: { type: "aisdk", package: "@ai-sdk/openai-compatible" }, models: { "glm-5.2": {} } },
  }
  return boot(
    { "zodezidez.json": { model: "open/off", providers } },
    function* () {
      const { model } = yield* Catalog.Service
      // The entry "odd", which is null, and the disabled "off" are missing, and so is the model of
      // "locked", whose key is not set yet. The limits mix both sources: context 9 from the feed
      // and output 2 from the configuration.
      expect(yield* model.available()).toMatchObject([
        {
          ...{ id: "m", limit: { context: 9, output: 2 }, cost: [prices(1), prices(2, 9), prices(3, 200_000)] },
          api: { id: "m", package: "sdk", url: "https://mine" },
        },
        { id: "m-fast", name: "M Fast", api: { id: "m" }, cost: [prices(5), prices(2, 9), prices(6, 200_000)] },
        {
          cost: [prices(1)],
          variants: [{ body: { reasoning_effort: "high" } }, { id: "max", body: { own: true } }, { id: "low" }],
        },
        { id: "glm-5.2", variants: [{ id: "high" }, { id: "max" }] },
      ])
      // The comparison is exact, so it also shows that "baseURL" has left the body. It became the
      // url of the api above.
      expect((yield* model.available())[1]!.request.body).toEqual({ a: 1, speed: "fast" })
      // The configured default, "open/off", is disabled, so another model is chosen.
      expect((yield* model.default())?.id).toBe("m")
      // Set after the boot, the key takes effect on the next call: "new" becomes available and,
      // released in 2027, is preferred to "m" from 2026.
      vi.stubEnv("LOCKED_KEY", "k")
      expect((yield* model.default())?.id).toBe("new")
      expect(yield* (yield* Integration.Service).list()).toMatchObject([
        { name: "A first", methods: [{ type: "env" }] },
        { name: "Locked", methods: [{ type: "key" }, { type: "env" }] },
        { id: "openai", methods: [{ id: "chatgpt-browser" }, { id: "chatgpt-headless" }] },
        { name: "ZodezIdez", methods: [{ id: "device" }, { type: "key" }] },
      ])
    },
    () => Effect.succeed(feed),
  )
})

it("follows the feed, also after it could not be read", () => {
  // Read anew through the function passed to "boot", so assigning to it changes what the next
  // reading gets.
  let feed: Effect.Effect<unknown> = Effect.die(new Error("No feed"))
  return boot(
    {},
    function* ({ logs }) {
      const { provider } = yield* Catalog.Service
      // An effect and not a result: each time it is yielded, the event is published once more.
      const refreshed = (yield* Event.Service).publish(ModelFeed.Refreshed, {})
      expect(yield* provider.all()).toEqual([])
      yield* refreshed
      // Publishing does not wait for the catalogue to read the feed. The test waits for the
      // messages of both failed readings, at boot and after the event, before it replaces the
      // feed. Otherwise the second could already meet the good one.
      yield* Effect.promise(() => expect.poll(() => logs.length).toBe(4))
      feed = Effect.succeed({ p: { id: "p", name: "P", env: [], models: {} } })
      yield* refreshed
      yield* Effect.promise(() => expect.poll(() => Effect.runPromise(provider.all())).toMatchObject([{ id: "p" }]))
    },
    () => feed,
  )
})

// Covers two things: the list comes back with the built-in skill, and the scope closes although a
// reading is still pending.
it("lists skills and ends while the feed never answers", () =>
  boot(
    {},
    function* () {
      expect(yield* (yield* Skill.Service).list()).toHaveLength(1)
    },
    () => Effect.never,
  ))

/**
 * The source text of a module in promise form. The change is pasted in as code, so it can use
 * "draft" and "host" and may be several statements.
 */
const plugin = (id: string, change: string) =>
  `export default { id: "${id}", setup: (host) => host.command.transform((draft) => { ${change} }) }`

it("adds the user's plugins last, with their options, and skips those that fail", () =>
  boot(
    {
      "zodezidez.json": { plugins: ["./missing.js", { package: "./listed.js", options: { text: "Changed" } }] },
      "listed.js": plugin("listed", 'draft.get("review").template = host.options.text'),
      ".zodezidez/plugin/a-spoils.js": plugin("spoils", 'throw new Error("hunter2")'),
      ".zodezidez/plugin/b-older.js": "export const Older = async () => ({})",
      ".zodezidez/plugins/last.js": `export default { id: "last", effect: (host) => host.command.transform((draft) => draft.remove("init")) }`,
    },
    function* ({ logs }) {
      // This plugin is loaded after the others, so once it is there the messages of those that
      // failed can be compared as a whole.
      yield* (yield* Plugin.Service).wait(Plugin.ID.make("last"))
      const { list } = yield* Command.Service
      // One command is left, since "last" removed "init". The template of "review" comes from the
      // options in the document.
      yield* Effect.promise(() => expect.poll(() => Effect.runPromise(list())).toMatchObject([{ template: "Changed" }]))
      // The older form, a named export without a default one, leaves no message. The plugin that
      // throws is named by its file, without the text of its error.
      expect(logs).toEqual([expect.stringContaining("missing.js"), expect.stringContaining("a-spoils.js")])
      expect(logs.join()).not.toContain("hunter2")
    },
  ))

it("ends although the transform of a user's plugin never does", () =>
  boot(
    {
      ".zodezidez/plugin/stuck.js": plugin("stuck", "globalThis.isStuck = true; return new Promise(() => {})"),
    },
    function* () {
      // The plugin runs in the same process, so its global shows when the transform has begun.
      // Without this wait the list might be read before anything is stuck.
      yield* Effect.promise(() => expect.poll(() => "isStuck" in globalThis).toBe(true))
      expect(yield* (yield* Command.Service).list()).toHaveLength(2)
    },
  ))

it("names a file that it skips, but none of its values", () =>
  boot(
    { "zodezidez.json": '{"shell": hunter2}', "zodezidez.jsonc": { snapshots: "hunter2" }, ".zodezidez": "A file" },
    function* ({ logs }) {
      yield* (yield* Agent.Service).all()
      // The closing quote in the first pattern keeps it from matching the ".jsonc" file. The
      // ".zodezidez" that is a file and not a folder causes no message.
      expect(logs).toEqual([expect.stringContaining('zodezidez.json"'), expect.stringContaining("zodezidez.jsonc")])
      expect(logs.join()).not.toContain("hunter2")
    },
  ))

it("reads nothing of the project when that is switched off", () => {
  vi.stubEnv("ZODEZIDEZ_DISABLE_PROJECT_CONFIG", "1")
  return boot({ ".zodezidez/command/mine.md": "Mine" }, function* () {
    // These are the two built-in commands. The variable is set before the boot, as the files are
    // read from then on.
    expect(yield* (yield* Command.Service).list()).toHaveLength(2)
  })
})
