/*
 * Checks the model feed against an HTTP client that answers from memory, while the cache files are
 * real ones. `newSource` ties a changeable answer to counts of requests and events and to the log;
 * `start` builds the service anew around a callback, so what the service holds in memory ends with
 * each start and only its file carries over. With a source and fetching on, a start also sets off
 * the background refresh, which competes with the test's own calls for the same lock. The tests
 * run live because the age of a file is measured against the real clock.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { HttpClient, HttpClientResponse } from "effect/http"
import { expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as EventV2 from "./event.ts"
import * as FSUtil from "./fs-util.ts"
import * as Global from "./global.ts"
import * as ModelFeed from "./model-feed.ts"
import * as EffectFlock from "./util/effect-flock.ts"

const provider = (id: string) => ({ [id]: { id, name: id, env: [], models: {} } })

/**
 * The cache file is named by a hash that includes the address, so a new number gives a source a
 * file apart from the others'.
 */
let sources = 0

/** A source with a cache file of its own. Each start of the service is that of another process. */
const newSource = (answer: unknown, traits: Partial<ModelFeed.Settings> = {}) => {
  // The names already there, so that `file` can pick out the one the service adds. Until that is
  // written, `file` throws.
  const before = new Set(readdirSync(Global.Path.cache))
  const seen = { requests: 0, events: 0, log: [] as Array<unknown> }
  const source = { answer, seen, headers: {} }
  const http = HttpClient.make((request) =>
    Effect.sync(() => {
      seen.requests++
      const { answer, headers } = source
      return HttpClientResponse.fromWeb(
        request,
        new Response(typeof answer === "string" ? answer : JSON.stringify(answer), {
          status: answer === undefined ? 404 : 200,
          headers,
        }),
      )
    }),
  )
  const settings = { address: `http://source-${sources++}`, fetch: true, client: "cli", ...traits }
  const services = Layer.mergeAll(
    Layer.succeed(HttpClient.HttpClient, http),
    Layer.mock(EventV2.Service, { publish: () => Effect.sync(() => void seen.events++) as any }),
    LayerNode.compile(LayerNode.group([FSUtil.node, EffectFlock.node])),
  )
  // `Layer.fresh` rules out a shared instance: the cached catalogue and an answer kept in memory
  // must not reach the next start.
  const start = <A>(use: (feed: ModelFeed.Interface) => Effect.Effect<A>) =>
    Effect.flatMap(ModelFeed.Service, use).pipe(
      Effect.provide(Layer.fresh(ModelFeed.layerWith(settings)).pipe(Layer.provide(services))),
      Effect.provide(Logger.layer([Logger.make(({ message }) => void seen.log.push(message))])),
    )
  const file = () => join(Global.Path.cache, readdirSync(Global.Path.cache).find((name) => !before.has(name))!)
  // The same object is returned, not a copy, so assigning `answer` or `headers` in a test changes
  // what the next request gets.
  return Object.assign(source, { start, file })
}

/**
 * Ten minutes is past the five for which a file counts as fresh, so an unforced refresh is due
 * again. The time is read back since the file system may round it.
 */
const age = (file: string) => {
  const time = new Date(Date.now() - 10 * 60_000)
  utimesSync(file, time, time)
  return statSync(file).mtimeMs
}

it.live("a start after the first needs no request, and an unchanged answer leaves the file alone", () =>
  Effect.gen(function* () {
    const source = newSource(provider("a"))
    expect(yield* source.start((feed) => feed.get())).toEqual(provider("a"))
    expect(source.seen.requests).toBe(1)
    yield* source.start((feed) => Effect.andThen(feed.refresh(), feed.get()))
    expect(source.seen.requests).toBe(1)

    const written = age(source.file())
    const events = source.seen.events
    yield* source.start((feed) => feed.refresh(true))
    expect(statSync(source.file()).mtimeMs).toBe(written)
    // No exact count: the file has been aged, so the background refresh may publish an event
    // besides the forced one.
    expect(source.seen.events).toBeGreaterThan(events)
  }),
)

it.live("an answer marked no-store serves its own run and leaves no file for the next", () =>
  Effect.gen(function* () {
    const source = newSource(provider("a"))
    yield* source.start((feed) => feed.get())
    const file = source.file()

    Object.assign(source, { answer: provider("b"), headers: { "cache-control": "no-store" } })
    expect(yield* source.start((feed) => Effect.andThen(feed.refresh(true), feed.get()))).toEqual(provider("b"))
    expect(existsSync(file)).toBe(false)

    source.answer = provider("c")
    source.seen.requests = 0
    // No file is left and memory is new, so a fetch is due. Whichever refresh gets the lock second
    // finds the answer in memory fresh, hence one request.
    expect(yield* source.start((feed) => Effect.andThen(feed.refresh(), feed.get()))).toEqual(provider("c"))
    expect([source.seen.requests, existsSync(file)]).toEqual([1, false])
  }),
)

it.live("starts empty without an answer, and has providers once one came", () =>
  Effect.gen(function* () {
    const source = newSource(undefined)
    yield* source.start((feed) =>
      Effect.gen(function* () {
        expect(yield* feed.get()).toEqual({})
        source.answer = provider("a")
        // The empty result is cached without a time limit; only a refresh that succeeds makes
        // `get` look again.
        expect(yield* feed.get()).toEqual({})
        yield* feed.refresh()
        expect(yield* feed.get()).toEqual(provider("a"))
      }),
    )
  }),
)

it.live("an answer that is no catalogue replaces nothing", () =>
  Effect.gen(function* () {
    const source = newSource(provider("a"))
    yield* source.start((feed) => feed.get())
    // These fail at different points: no entry passes as a provider, the text doesn't parse, and
    // the status is 404.
    for (const answer of [{ error: "busy" }, "<html>", undefined]) {
      source.answer = answer
      age(source.file())
      expect(yield* source.start((feed) => Effect.andThen(feed.refresh(true), feed.get()))).toEqual(provider("a"))
    }
    expect(JSON.parse(readFileSync(source.file(), "utf8"))).toEqual(provider("a"))
  }),
)

it.live("fetches nothing without a source, and removes a damaged file", () =>
  Effect.gen(function* () {
    // The name used when there is no address, so the path is known without `source.file()`.
    const file = join(Global.Path.cache, "models.json")
    writeFileSync(file, "{")
    const source = newSource(provider("a"), { address: "" })
    expect(yield* source.start((feed) => Effect.andThen(feed.refresh(true), feed.get()))).toEqual({})
    expect([source.seen.requests, existsSync(file)]).toEqual([0, false])
    expect(source.seen.log.join()).toContain("no model catalogue is fetched")
  }),
)

it.live("reads the file that the user names", () =>
  Effect.gen(function* () {
    const file = join(mkdtempSync(join(tmpdir(), "feed-")), "mine.json")
    // This is no provider and would be filtered out of the shared file; a file the user names need
    // only hold a plain object.
    writeFileSync(file, JSON.stringify({ mine: 1 }))
    const source = newSource(provider("a"), { file, fetch: false })
    expect(yield* source.start((feed) => feed.get())).toEqual({ mine: 1 })
  }),
)
