import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { homedir, tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Path } from "@zodezidez/core/global"
import * as Npm from "@zodezidez/core/npm"
import { Cause, Effect, Exit, Fiber, Layer } from "effect"
import { HttpClient } from "effect/http"
import { TestClock } from "effect/testing"
import { afterEach, beforeEach, describe, expect } from "vitest"
import * as Account from "../account/account.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as Env from "../env/index.ts"
import * as Config from "./config.ts"

const variables = ["ZODEZIDEZ_CONFIG_CONTENT", "RODEZARUR_OZIRUZ_IDI", "ZODEZIDEZ_PERMISSION", "ZODEZIDEZ_AUTH_CONTENT"]
const managed = mkdtempSync(join(tmpdir(), "managed-"))
process.env.ZODEZIDEZ_TEST_MANAGED_CONFIG_DIR = managed
process.env.ZODEZIDEZ_CONFIG_SCHEMA_URL = "http://schema"

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "project-"))
})
afterEach(() => {
  for (const variable of variables) delete process.env[variable]
  for (const path of [managed, Path.config, join(homedir(), ".zodezidez")])
    rmSync(path, { recursive: true, force: true })
})

const write = (folder: string, files: Readonly<Record<string, unknown>>) => {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, typeof content === "string" ? content : JSON.stringify({ $schema: "x", ...Object(content) }))
  }
}
const read = (path: string) => readFileSync(path, "utf8")

const installs: Array<string> = []
const npm = Layer.mock(Npm.Service, {
  install: (directory) => Effect.sync(() => void installs.push(directory)),
})

/** Runs a task in a server of its own, as a request for the directory. */
const inProject =
  (directory = root, worktree = root, replacements: ReadonlyArray<LayerNode.Replacement> = []) =>
  <A, E>(effect: Effect.Effect<A, E, Config.Service | Env.Service>) =>
    effect.pipe(
      Effect.provideService(InstanceRef, { directory, worktree, project: { id: "global" } as any }),
      Effect.provide(
        Layer.fresh(LayerNode.compile(LayerNode.group([Env.node, Config.node]), [[Npm.node, npm], ...replacements])),
      ),
    )
const load = (...place: Parameters<typeof inProject>) => Config.use.get().pipe(inProject(...place))
const failure = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.exit(effect), (exit) => (Exit.isFailure(exit) ? Cause.squash(exit.cause) : undefined))

describe("layers", () => {
  it.effect("let the nearer file win, and comments over plain JSON", () =>
    Effect.gen(function* () {
      write(root, {
        "zodezidez.json": { model: "outer/json", small_model: "outer/json", username: "ada" },
        "inner/zodezidez.json": { model: "inner/json" },
        "inner/zodezidez.jsonc": '{ "$schema": "x", "model": "inner/jsonc" } // wins',
      })
      expect(yield* load(join(root, "inner"))).toMatchObject({
        model: "inner/jsonc",
        small_model: "outer/json",
        username: "ada",
        agent: {},
        mode: {},
        command: {},
        plugin: [],
      })
    }),
  )

  it.effect("let the outer configuration directory win", () =>
    Effect.gen(function* () {
      write(root, {
        "zodezidez.json": { model: "file" },
        ".zodezidez/zodezidez.json": { model: "outer" },
        "inner/.zodezidez/zodezidez.json": { model: "inner", small_model: "inner" },
      })
      expect(yield* load(join(root, "inner"))).toMatchObject({ model: "outer", small_model: "inner" })
    }),
  )

  it.effect("join instructions and replace other lists", () =>
    Effect.gen(function* () {
      write(Path.config, { "zodezidez.json": { instructions: ["a"], disabled_providers: ["x"] } })
      write(root, { "zodezidez.json": { instructions: ["b", "a"], disabled_providers: ["y"] } })
      expect(yield* load()).toMatchObject({ instructions: ["a", "b"], disabled_providers: ["y"] })
    }),
  )

  it.effect("collect plugins, each where it is named last", () =>
    Effect.gen(function* () {
      write(Path.config, { "zodezidez.json": { plugin: ["one@1", "two"] } })
      write(root, {
        "zodezidez.json": { plugin: [["one", { a: 1 }], "./local.ts"] },
        ".zodezidez/plugin/file.ts": "",
      })
      const { plugin, plugin_origins } = yield* load()
      const url = (...path: Array<string>) => pathToFileURL(join(root, ...path)).href
      expect(plugin).toEqual(["two", ["one", { a: 1 }], url("local.ts"), url(".zodezidez", "plugin", "file.ts")])
      expect(plugin_origins?.map(({ scope }) => scope)).toEqual(["global", "local", "local", "local"])
      expect(plugin_origins?.at(-1)?.source).toBe(join(root, ".zodezidez"))
    }),
  )

  it.effect("end with the environment's text and the managed files", () =>
    Effect.gen(function* () {
      process.env.ZODEZIDEZ_CONFIG_CONTENT = '{"model": "inline", "small_model": "inline"}'
      write(root, { "zodezidez.json": { model: "file", share: "auto" } })
      write(managed, { "zodezidez.json": { small_model: "managed" } })
      expect(yield* load()).toMatchObject({ model: "inline", small_model: "managed", share: "auto" })
    }),
  )

  it.effect("let the project win also when the starting program names the global directory", () =>
    Effect.gen(function* () {
      process.env.RODEZARUR_OZIRUZ_IDI = Path.config
      write(Path.config, { "zodezidez.json": { model: "global", small_model: "global" } })
      write(root, { "zodezidez.json": { model: "project" } })
      expect(yield* load()).toMatchObject({ model: "project", small_model: "global" })
    }),
  )
})

describe("older keys", () => {
  it.effect("become agents and permissions", () =>
    Effect.gen(function* () {
      write(root, {
        "zodezidez.json": {
          mode: { review: { prompt: "r" } },
          tools: { write: false, bash: false },
          permission: { read: "allow", bash: "ask" },
          autoshare: true,
          theme: "dark",
        },
      })
      process.env.ZODEZIDEZ_PERMISSION = '{"read":"deny"}'
      const config = yield* load()
      expect(config.agent?.review).toMatchObject({ mode: "primary", prompt: "r" })
      expect(JSON.stringify(config.permission)).toBe('{"edit":"deny","bash":"ask","read":"deny"}')
      expect(config.share).toBe("auto")
    }),
  )
})

describe("invalid files", () => {
  it.effect("end the load with an error that names the fault", () =>
    Effect.gen(function* () {
      const path = join(root, "zodezidez.json")
      write(root, { "zodezidez.json": '{"foo":1}' })
      expect(yield* failure(load())).toMatchObject({
        name: "ConfigInvalidError",
        data: { path, issues: [{ message: "Unrecognized key: foo" }] },
      })
      write(root, { "zodezidez.json": "{" })
      expect(yield* failure(load())).toMatchObject({ name: "ConfigJsonError", data: { path } })
      rmSync(path)
      mkdirSync(path)
      expect(yield* failure(load())).toMatchObject({ name: "ConfigJsonError", data: { path } })
    }),
  )

  it.effect("are read again by the next request", () =>
    Effect.gen(function* () {
      write(root, { "zodezidez.json": '{"foo":1}' })
      yield* failure(Config.use.get())
      write(root, { "zodezidez.json": { model: "a/b" } })
      expect((yield* Config.use.get()).model).toBe("a/b")
    }).pipe(inProject()),
  )
})

it.effect("keeps an instance's configuration until the instance is disposed", () =>
  Effect.gen(function* () {
    write(root, { "zodezidez.json": { model: "one" } })
    const first = yield* Config.use.get()
    write(root, { "zodezidez.json": { model: "two" } })
    expect(yield* Config.use.get()).toBe(first)
    yield* Effect.promise(() => disposeInstance(root))
    expect((yield* Config.use.get()).model).toBe("two")
  }).pipe(inProject()),
)

it.effect("keeps what a plugin changes in one project's configuration out of the global one", () =>
  Effect.gen(function* () {
    const provider = { acme: { options: { baseURL: "http://acme" } } }
    write(Path.config, { "zodezidez.json": { provider } })
    Object.assign((yield* Config.use.get()).provider!.acme!.options!, { baseURL: "http://project" })
    expect((yield* Config.use.getGlobal()).provider).toEqual(provider)
  }).pipe(inProject()),
)

it.effect("prepares the configuration directories", () =>
  Effect.gen(function* () {
    write(root, { ".zodezidez/.gitignore": "mine" })
    yield* Config.use.waitForDependencies()
    expect(yield* Config.use.directories()).toEqual([Path.config, join(root, ".zodezidez")])
    expect(installs.slice(-2).toSorted()).toEqual([Path.config, join(root, ".zodezidez")].toSorted())
    expect(read(join(root, ".zodezidez", ".gitignore"))).toBe("mine")
    expect(read(join(Path.config, ".gitignore")).split("\n")).toHaveLength(5)
  }).pipe(inProject()),
)

describe("files on disk", () => {
  it.effect("get the address of their schema once", () =>
    Effect.gen(function* () {
      const path = join(root, "zodezidez.json")
      const lines = '{\r\n  "share": "auto"\r\n}'
      write(root, { "zodezidez.json": '{"model": "{env:HOME}"}', "zodezidez.jsonc": lines })
      yield* load()
      const text = read(path)
      expect(text).toBe('{\n  "$schema": "http://schema","model": "{env:HOME}"}')
      expect(read(`${path}c`)).toBe(lines.replace("{", '{\r\n  "$schema": "http://schema",'))
      yield* load()
      expect(read(path)).toBe(text)
    }),
  )

  it.effect("begin with a global file, unless the starting program brings a configuration", () =>
    Effect.gen(function* () {
      const path = join(Path.config, "zodezidez.jsonc")
      process.env.RODEZARUR_OZIRUZ_IDI = root
      yield* load()
      expect(existsSync(path)).toBe(false)
      delete process.env.RODEZARUR_OZIRUZ_IDI
      yield* load()
      expect(read(path)).toBe('{\n  "$schema": "http://schema"\n}')
    }),
  )

  it.effect("take over the settings of the older TOML file, and no secrets", () =>
    Effect.gen(function* () {
      write(Path.config, {
        config: 'provider = "openai"\nmodel = "gpt"\nusername = "ada"\n',
        "config.json": '{ "$schema": "x", "share": "auto", "small_model": "{env:HOME}" }',
      })
      expect(yield* Config.use.getGlobal().pipe(inProject())).toMatchObject({ model: "openai/gpt", username: "ada" })
      expect(JSON.parse(read(join(Path.config, "config.json")))).toEqual({
        $schema: "x",
        share: "auto",
        small_model: "{env:HOME}",
        username: "ada",
        model: "openai/gpt",
      })
      expect(existsSync(join(Path.config, "config"))).toBe(false)
    }),
  )

  it.effect.each(["", 'provider = "openai"'])("keep their providers and model beside a TOML file with %j", (line) =>
    Effect.gen(function* () {
      const known = { provider: { acme: { name: "Acme" } }, model: "acme/one" }
      write(Path.config, { config: `${line}\nusername = "ada"`, "config.json": known })
      expect(yield* load()).toMatchObject({ ...known, username: "ada" })
    }),
  )
})

describe("remote configuration", () => {
  const serve = (answers: Readonly<Record<string, unknown>>) =>
    Effect.acquireRelease(
      Effect.promise(async () => {
        const server = createServer((request, response) => {
          const answer = answers[`${request.url} ${request.headers["x-key"] ?? ""}`.trim()]
          if (typeof answer === "string") response.setHeader("content-type", "text/html").end(answer)
          else response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer))
        })
        await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
        return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
      }),
      ({ server }) =>
        Effect.promise(async () => {
          server.closeAllConnections()
          await new Promise((closed) => server.close(closed))
        }),
    )
  const signIn = (url: string) => {
    const credential = { type: "wellknown", key: "ORG_TOKEN", token: "secret" }
    process.env.ZODEZIDEZ_AUTH_CONTENT = JSON.stringify({ [`${url}/`]: credential })
  }

  it.effect("lies below the user's own files, which may name its token", () =>
    Effect.gen(function* () {
      const { url } = yield* serve({
        "/.well-known/zodezidez": {
          config: { model: "here", small_model: "here", username: "remote" },
          remote_config: {
            url: "{env:ORG_URL}/there?key={env:ORG_TOKEN}",
            headers: { "x-key": "{env:ORG_TOKEN}", x: 1 },
          },
        },
        "/there?key=secret secret": { config: { model: "there" } },
      })
      process.env.ORG_URL = url
      signIn(url)
      write(root, { "zodezidez.json": { username: "{env:ORG_TOKEN}" } })
      expect(yield* load()).toMatchObject({ model: "there", small_model: "here", username: "secret" })
    }),
  )

  it.effect("asks for a new sign-in when a page answers, and never shows a token", () =>
    Effect.gen(function* () {
      const page = yield* serve({ "/.well-known/zodezidez": "<!doctype html>" })
      signIn(page.url)
      expect(yield* failure(load())).toMatchObject({
        name: "ConfigRemoteAuthError",
        data: { url: page.url, remote: `${page.url}/.well-known/zodezidez` },
      })
      const other = yield* serve({
        "/.well-known/zodezidez": { remote_config: { url: "{env:ORG_URL}/x?{env:ORG_TOKEN}" } },
      })
      process.env.ORG_URL = other.url
      signIn(other.url)
      const error = yield* failure(load())
      expect(String(error)).toContain(`failed to fetch remote config from ${other.url}/x: `)
      expect(String(error)).not.toContain("secret")
    }),
  )
})

it.effect("takes the organisation's configuration and its token, which no process variable ever holds", () =>
  Effect.gen(function* () {
    const account = { id: "ada", url: "http://console", email: "", active_org_id: "org" } as any
    const accounts = Layer.mock(Account.Service, {
      active: () => Effect.succeed(account),
      token: () => Effect.succeed(Account.AccessToken.make("secret")),
      config: () => Effect.succeed({ provider: { acme: { name: "{env:ZODEZIDEZ_CONSOLE_TOKEN}" } } }),
    })
    write(root, { "zodezidez.json": { provider: { mine: {} }, username: "{env:ZODEZIDEZ_CONSOLE_TOKEN}" } })
    write(managed, { "zodezidez.json": { username: "{env:ZODEZIDEZ_CONSOLE_TOKEN}" } })
    yield* Effect.gen(function* () {
      const { provider, username } = yield* Config.use.get()
      expect([provider?.acme?.name, username]).toEqual(["secret", "secret"])
      expect(yield* Config.use.getConsoleState()).toEqual({ consoleManagedProviders: ["acme"], switchableOrgCount: 0 })
      expect(yield* (yield* Env.Service).get("ZODEZIDEZ_CONSOLE_TOKEN")).toBe("secret")
      expect(process.env.ZODEZIDEZ_CONSOLE_TOKEN).toBeUndefined()
    }).pipe(inProject(root, root, [[Account.node, accounts]]))
  }),
)

it.effect("fails when a source that the user is signed in to never answers", () =>
  Effect.gen(function* () {
    const credential = { type: "wellknown", key: "KEY", token: "secret" }
    process.env.ZODEZIDEZ_AUTH_CONTENT = JSON.stringify({ "http://source": credential })
    const silent = Layer.succeed(
      HttpClient.HttpClient,
      HttpClient.make(() => Effect.never),
    )
    const loading = yield* Effect.forkChild(failure(load(root, root, [[Platform.httpClient, silent]])))
    yield* Effect.repeat(TestClock.adjust("10 seconds"), { until: () => loading.pollUnsafe() !== undefined })
    expect(String(yield* Fiber.join(loading))).toContain("failed to fetch remote config from http://source/")
  }),
)

describe("updates", () => {
  const commented = [
    "{",
    '  "$schema": "x",',
    "  // the key of the team",
    '  "provider": { "acme": { "options": { "apiKey": "{env:ACME_KEY}" } } }, // keep',
    '  "compaction": { "tail_turns": {env:ACME_TURNS} }',
    "}",
  ].join("\n")

  it.effect.each(["zodezidez.json", "zodezidez.jsonc"])("of a commented %s keep all that its author wrote", (name) =>
    Effect.gen(function* () {
      Object.assign(process.env, { ACME_KEY: "secret", ACME_TURNS: "3" })
      write(root, { [name]: commented })
      yield* Effect.all([Config.use.update({ model: "a/b" }), Config.use.update({ username: "ada" })], {
        concurrency: "unbounded",
      })
      const text = read(join(root, name))
      for (const line of commented.split("\n").slice(0, -2)) expect(text).toContain(line)
      expect(text).toContain("{env:ACME_TURNS}")
      expect(yield* Config.use.get()).toMatchObject({
        model: "a/b",
        username: "ada",
        provider: { acme: { options: { apiKey: "secret" } } },
        compaction: { tail_turns: 3 },
      })
    }).pipe(inProject()),
  )

  it.effect("write plain JSON anew, with the references in it", () =>
    Effect.gen(function* () {
      const path = join(root, "zodezidez.json")
      write(root, { "zodezidez.json": '{"permission":"deny","model":"{env:ACME_KEY}","plugin":["a"]}' })
      yield* Config.use.update({ permission: { read: "allow" }, plugin: ["b"], plugin_origins: [] })
      const written = { permission: { "*": "deny", read: "allow" }, model: "{env:ACME_KEY}", plugin: ["b"] }
      expect(read(path)).toBe(JSON.stringify(written, null, 2))
    }).pipe(inProject()),
  )

  it.effect("keep the byte order mark of a file", () =>
    Effect.gen(function* () {
      write(root, { "zodezidez.jsonc": '\uFEFF{ "model": "a/b" }' })
      yield* Config.use.update({ model: "c/d" })
      expect(read(join(root, "zodezidez.jsonc"))).toBe('\uFEFF{ "model": "c/d" }')
      expect((yield* Config.use.get()).model).toBe("c/d")
    }).pipe(inProject()),
  )

  it.effect("change nothing when the result would not load", () =>
    Effect.gen(function* () {
      const path = join(root, "zodezidez.json")
      for (const [text, name] of [
        ['{"a": ', "ConfigJsonError"],
        ['{"foo": 1}', "ConfigInvalidError"],
      ] as const) {
        write(root, { "zodezidez.json": text })
        expect(yield* failure(Config.use.update({ model: "a/b" }))).toMatchObject({ name, data: { path } })
        expect(read(path)).toBe(text)
      }
      write(root, { "zodezidez.json": {} })
      expect(yield* failure(Config.use.update({ logLevel: "LOUD" as any }))).toMatchObject({
        name: "ConfigInvalidError",
      })
    }).pipe(inProject()),
  )

  it.effect("of the global file reach the next load", () =>
    Effect.gen(function* () {
      const path = join(Path.config, "zodezidez.jsonc")
      write(Path.config, { "zodezidez.jsonc": '{\n  "$schema": "x",\n  "theme": "dark", // old\n  "shell": "fish"\n}' })
      expect((yield* Config.use.getGlobal()).shell).toBe("fish")
      expect(yield* Config.use.updateGlobal({ agent: {} })).toMatchObject({ changed: false, info: { shell: "fish" } })
      const updated = yield* Config.use.updateGlobal({ shell: "", model: "{env:ACME_KEY}" })
      expect(updated).toEqual({ changed: true, info: { $schema: "x", model: "{env:ACME_KEY}" } })
      expect(read(path)).toContain('"theme": "dark", // old')
      expect(yield* Config.use.getGlobal()).toEqual({ $schema: "x", model: "secret" })
    }).pipe(inProject()),
  )

  it.effect("create the file that is missing", () =>
    Effect.gen(function* () {
      yield* Config.use.update({ model: "a/b" })
      expect(read(join(root, "zodezidez.json"))).toBe('{\n  "model": "a/b"\n}')
      expect((yield* Config.use.updateGlobal({ model: "c/d" })).changed).toBe(true)
      expect(existsSync(join(Path.config, "zodezidez.jsonc"))).toBe(true)
    }).pipe(inProject()),
  )
})
