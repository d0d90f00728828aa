import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Npm from "@zodezidez/core/npm"
import { type Files, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { AbsolutePath } from "@zodezidez/schema/base"
import * as Project from "@zodezidez/schema/project"
import { ProjectID } from "@zodezidez/schema/project-id"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Cause, Effect, Exit, Layer, Logger, Queue } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import * as Config from "../config/config.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Plugin from "./index.ts"
import * as ServerAccess from "./server-access.ts"
import { pluginAdapters } from "./workspace-adapters.ts"

let directory: string
beforeEach(() => {
  directory = temporaryFolder()
})
afterEach(() => vi.unstubAllEnvs())

const write = (files: Files) => writeFiles(directory, files)

const project = {
  id: ProjectID.make("global"),
  worktree: "/",
  sandboxes: [],
  time: { created: 0, updated: 0 },
} satisfies Project.Info

const address: { url: URL | undefined } = { url: undefined }
const server = Layer.succeed(ServerAccess.Service, {
  url: () => address.url,
  headers: () => undefined,
  fetch: () => Promise.reject(new Error("no server")),
  createClient: (options) => ({ options }) as any,
})

/** Runs a task in a server of its own, as a request for the directory, and gives the log beside the result. */
const inProject = <A, E>(task: Effect.Effect<A, E, Plugin.Service | Config.Service | EventV2Bridge.Service>) => {
  const log: Array<string> = []
  const logger = Logger.make(({ message }) => void log.push(JSON.stringify(message)))
  return task.pipe(
    Effect.provideService(InstanceRef, { directory, worktree: directory, project }),
    Effect.provide(
      Layer.fresh(
        LayerNode.compile(LayerNode.group([EventV2Bridge.node, Config.node, Plugin.node]), [
          [Npm.node, Layer.mock(Npm.Service, { install: () => Effect.void })],
          [ServerAccess.node, server],
        ]),
      ),
    ),
    Effect.provide(Logger.layer([logger])),
    Effect.map((result) => ({ result, log: log.join("\n") })),
  )
}

const headers = (output: Record<string, string> = {}) =>
  Effect.map(
    Plugin.use.trigger("chat.headers", { model: { providerID: "other", api: {} } } as any, { headers: output }),
    (result) => result.headers,
  )

const touch = (at?: string) =>
  Effect.flatMap(EventV2Bridge.Service, (events) =>
    events.publish(
      Project.Event.Updated,
      project,
      at === undefined ? {} : { location: { directory: AbsolutePath.make(at) } },
    ),
  )

it.live("a plugin of the project changes a header, and broken ones do no harm", () =>
  Effect.gen(function* () {
    write({
      ".zodezidez/plugin/broken.ts": `throw new Error("no such luck")`,
      ".zodezidez/plugin/events.ts": `
        export const throwing = () => ({ event: () => { throw new Error("thrown") } })
        export const rejecting = async () => ({ event: async () => { throw new Error("rejected") } })`,
      ".zodezidez/plugin/header.ts": `
        import type { PluginModule } from "@zodezidez-ai/plugin"
        export default {
          id: "header",
          server: ({ directory }) => ({
            "chat.headers": async (_input, output) => { output.headers["x-directory"] = directory },
          }),
        } satisfies PluginModule`,
    })
    const { result, log } = yield* inProject(
      Effect.gen(function* () {
        const events = yield* EventV2Bridge.Service
        const errors = yield* Queue.unbounded<unknown>()
        yield* events.listen((event) =>
          event.type === SessionV1.Event.Error.type ? Queue.offer(errors, event.data) : Effect.void,
        )
        const changed = yield* headers({ kept: "yes" })
        yield* touch()
        yield* Effect.sleep(10)
        return { changed, error: yield* Queue.take(errors) }
      }),
    )
    expect(result.changed).toEqual({ kept: "yes", "x-directory": directory })
    const broken = pathToFileURL(join(directory, ".zodezidez/plugin/broken.ts")).href
    const message = `Failed to load plugin ${broken}: no such luck`
    expect(result.error).toEqual({ error: { name: "UnknownError", data: { message } } })
    expect(log).toMatch(/plugin event hook failed.*thrown/)
    expect(log).toMatch(/plugin event hook failed.*rejected/)
  }),
)

describe("loading", () => {
  it.live("follows the configuration's order, gives each plugin its options, and skips what is no plugin", () =>
    Effect.gen(function* () {
      const named = (name: string) => `
        const named = (_input, options) => ({
          "chat.headers": (_, output) => { output.headers.order = (output.headers.order ?? "") + "${name}" + (options?.x ?? "") },
        })`
      write({
        "zodezidez.json": JSON.stringify({
          $schema: "x",
          plugin: [["./one.ts", { x: 1 }], "./helpers.ts", "./nameless.ts", "./folder"],
        }),
        "one.ts": `${named("one")}; export const Named = named; export default named`,
        "helpers.ts": `${named("never")}; export const first = named; export const second = 5`,
        "nameless.ts": `${named("never")}; export default { server: named }`,
        "folder/package.json": `{ "name": "folder" }`,
        "folder/index.js": `${named("folder")}; export default { id: "folder", server: named }`,
      })
      const { result, log } = yield* inProject(headers())
      expect(result.order).toBe("one1folder")
      expect(log).toMatch(/failed to load plugin.*helpers.ts.*Plugin export is not a function/)
      expect(log).toMatch(/failed to load plugin.*nameless.ts.*must export id/)
    }),
  )

  it.live("lets plugins change the configuration that others read", () =>
    Effect.gen(function* () {
      write({
        ".zodezidez/plugin/a.ts": `export default () => ({ config: () => { throw new Error("a fails") } })`,
        ".zodezidez/plugin/b.ts": `export default () => ({ config: async (config) => { config.username = "b" } })`,
      })
      const { result, log } = yield* inProject(Effect.andThen(Plugin.use.init(), Config.use.get()))
      expect(result.username).toBe("b")
      expect(log).toMatch(/plugin config hook failed.*a fails/)
    }),
  )

  it.live("can leave out the plugins of the configuration, and the built-in ones", () =>
    Effect.gen(function* () {
      write({ ".zodezidez/plugin/own.ts": `export default () => ({ own: true })` })
      const count = Effect.map(inProject(Plugin.use.list()), ({ result }) => result.length)
      const all = yield* count
      vi.stubEnv("ZODEZIDEZ_PURE", "1")
      expect(yield* count).toBe(all - 1)
      vi.stubEnv("ZODEZIDEZ_DISABLE_DEFAULT_PLUGINS", "1")
      expect(yield* count).toBe(0)
    }),
  )
})

it.live("a hook that fails ends the operation that triggered it", () =>
  Effect.gen(function* () {
    write({
      ".zodezidez/plugin/a.ts": `export default () => ({ "chat.headers": async () => { throw new Error("refused") } })`,
    })
    const { result } = yield* inProject(Effect.exit(headers()))
    expect(Exit.isFailure(result) && Cause.squash(result.cause)).toEqual(new Error("refused"))
  }),
)

it.live("plugins hear the events of their own directory, until they are disposed with its instance", () =>
  Effect.gen(function* () {
    const heard: Array<string> = []
    Object.assign(globalThis, { heard })
    write({
      ".zodezidez/plugin/a.ts": `export default () => {
        heard.push("start")
        return {
          event: ({ event }) => { heard.push(event.type + " " + event.properties.id) },
          dispose: async () => { heard.push("dispose") },
        }
      }`,
    })
    yield* inProject(
      Effect.gen(function* () {
        yield* touch()
        yield* Plugin.use.init()
        yield* touch()
        yield* touch("/elsewhere")
        yield* Effect.promise(() => disposeInstance(directory))
        yield* touch()
        yield* Plugin.use.init()
      }),
    )
    expect(heard).toEqual(["start", "project.updated global", "dispose", "start", "dispose"])
  }),
)

it.live("plugins get a client and the address of the server, and can add kinds of workspace", () =>
  Effect.gen(function* () {
    write({
      ".zodezidez/plugin/a.ts": `export default (input) => {
        input.experimental_workspace.register("box", { name: "Box" })
        return { "chat.headers": (_, output) => { output.headers = { ...input.client.options, url: input.serverUrl.href } } }
      }`,
    })
    const { result } = yield* inProject(
      Effect.gen(function* () {
        yield* Plugin.use.init()
        address.url = new URL("http://127.0.0.1:5000")
        return yield* headers()
      }),
    )
    expect(result).toEqual({
      baseUrl: "http://localhost:4096",
      directory,
      fetch: expect.any(Function),
      url: "http://127.0.0.1:5000/",
    })
    expect([...pluginAdapters(project.id)]).toEqual([["box", { name: "Box" }]])
  }),
)
