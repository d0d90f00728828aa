// The catalogue of providers and models that the server starts from. The last good answer of its source lies in a file
// that all servers of the user share, so that a start needs no network; it is fetched anew in the background.
// An answer marked "no-store" is kept in memory only.
import { join } from "node:path"
import * as Event from "@zodezidez/schema/model-feed-event"
import { Clock, Context, Effect, Layer, Option, Schedule } from "effect"
import { HttpClient } from "effect/http"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as Platform from "./effect/app-node-platform.ts"
import { serviceUse } from "./effect/service-use.ts"
import * as EventV2 from "./event.ts"
import { Flag } from "./flag/flag.ts"
import * as FSUtil from "./fs-util.ts"
import * as Global from "./global.ts"
import { InstallationChannel, InstallationVersion } from "./installation/version.ts"
import { type Catalogue, makeSource, usableProviders } from "./model-feed/source.ts"
import * as AppProcess from "./process.ts"
import * as EffectFlock from "./util/effect-flock.ts"
import { withTransientReadRetry } from "./util/effect-http-client.ts"
import * as Hash from "./util/hash.ts"
import { isPlainObject } from "./util/merge.ts"
import { writeAtomic } from "./util/write-atomic.ts"

export { Refreshed } from "@zodezidez/schema/model-feed-event"
export { CatalogModelStatus, Model, Provider } from "./model-feed/record.ts"
export type { Catalogue } from "./model-feed/source.ts"

// A build may bring a catalogue along.
declare const ZODEZIDEZ_MODEL_FEED: Catalogue | undefined
const snapshot = typeof ZODEZIDEZ_MODEL_FEED === "undefined" ? undefined : ZODEZIDEZ_MODEL_FEED

const CACHE_VERSION = "velto-model-limits-v2"
const freshMs = 5 * 60_000
const maximumBytes = 64 * 1024 * 1024

export interface Settings {
  /** The base address of the source; the gateway's own unless set. */
  readonly address?: string | undefined
  /** The base address of the maker's gateway. */
  readonly gateway?: string | undefined
  /** The base address of the public catalogue, whose file has a plain name. */
  readonly publicAddress?: string | undefined
  /** A catalogue that is read instead of the shared file. */
  readonly file?: string | undefined
  readonly fetch: boolean
  readonly client: string
}

const settings = (): Settings => ({
  address: Flag.ZODEZIDEZ_MODELS_URL,
  gateway: process.env.ZODEZIDEZ_GATEWAY_URL,
  publicAddress: process.env.ZODEZIDEZ_PUBLIC_MODELS_URL,
  file: Flag.ZODEZIDEZ_MODELS_PATH,
  fetch: !Flag.ZODEZIDEZ_DISABLE_MODELS_FETCH && !process.argv.includes("--get-yargs-completions"),
  client: Flag.ZODEZIDEZ_CLIENT,
})

export interface Interface {
  /** The providers by id. Without a file and without an answer there are none. */
  readonly get: () => Effect.Effect<Catalogue>
  /** Fetches the catalogue, unless that was done within the last minutes or `force` is set. A failure is logged. */
  readonly refresh: (force?: boolean) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ModelFeed") {}

const isFilled = (catalogue: Catalogue) => Object.keys(catalogue).length > 0

const make = Effect.fnUntraced(function* (given?: Settings) {
  const fs = yield* FSUtil.Service
  const flock = yield* EffectFlock.Service
  const events = yield* EventV2.Service
  const http = HttpClient.filterStatusOk(withTransientReadRetry(yield* HttpClient.HttpClient))

  const { gateway, publicAddress, client, ...wanted } = given ?? settings()
  const address = wanted.address || gateway
  const source = address ? makeSource(address, gateway, client) : undefined
  const hash = Hash.fast(`${address}?client=${client}:${CACHE_VERSION}`)
  const file = join(Global.Path.cache, !address || address === publicAddress ? "models.json" : `models-${hash}.json`)
  const exclusively = flock.withLock(`model-feed:${file}`)
  const userAgent = `zodezidez/${InstallationChannel}/${InstallationVersion}/${client}`

  let unstored: { readonly catalogue: Catalogue; readonly time: number } | undefined

  const readShared = fs.readJson(file).pipe(
    Effect.map((document) => (source?.read ?? usableProviders)(document)),
    Effect.tapErrorTag("FileSystemError", () => Effect.ignore(fs.remove(file, { force: true }))),
    Effect.orElseSucceed((): Catalogue => ({})),
  )

  const readLast = Effect.suspend(() => (unstored ? Effect.succeed(unstored.catalogue) : readShared))

  const fetchCatalogue = Effect.fn("ModelFeed.fetchApi")(function* ({ url, read }: NonNullable<typeof source>) {
    const response = yield* http.get(url, { headers: { "user-agent": userAgent } })
    const { buffer, truncated } = yield* AppProcess.collectStream(response.stream, maximumBytes)
    const catalogue = yield* Effect.try(() => read(truncated ? undefined : JSON.parse(buffer.toString())))
    if (!isFilled(catalogue)) return yield* Effect.fail(new Error("The answer holds no providers"))
    return { catalogue, mayStore: !/\bno-store\b/i.test(response.headers["cache-control"] ?? "") }
  }, Effect.timeout("10 seconds"))

  const fetchAndWrite = Effect.fn("ModelFeed.fetchAndWrite")(function* (from: NonNullable<typeof source>) {
    const { catalogue, mayStore } = yield* fetchCatalogue(from)
    unstored = mayStore ? undefined : { catalogue, time: yield* Clock.currentTimeMillis }
    // The next start must not take an older answer for this one.
    if (!mayStore) return yield* Effect.as(fs.remove(file, { force: true }), catalogue)
    const text = JSON.stringify(catalogue)
    // An unchanged file keeps its age.
    if (text !== (yield* fs.readFileStringSafe(file))) {
      yield* fs.ensureDir(Global.Path.cache)
      yield* Effect.tryPromise(() => writeAtomic(file, text))
    }
    return catalogue
  })

  const populate = Effect.fn("ModelFeed.populate")(function* () {
    if (wanted.file) {
      const document = yield* Effect.option(fs.readJson(wanted.file))
      if (Option.isSome(document) && isPlainObject(document.value)) return document.value as Catalogue
    }
    const shared = yield* readLast
    if (isFilled(shared)) return shared
    if (snapshot && !source?.isOwn) return snapshot
    if (!source || !wanted.fetch) return {}
    return yield* Effect.gen(function* () {
      // The background task, or another process, may have fetched it while this one waited.
      const written = yield* readLast
      return isFilled(written) ? written : yield* fetchAndWrite(source)
    }).pipe(
      exclusively,
      Effect.catchCause((cause) => Effect.as(Effect.logError("no model catalogue", { cause }), {})),
    )
  })
  const [catalogue, invalidate] = yield* Effect.cachedInvalidateWithTTL(populate(), Number.POSITIVE_INFINITY)

  const isFresh = Effect.gen(function* () {
    const now = yield* Clock.currentTimeMillis
    if (unstored) return now - unstored.time < freshMs
    const { mtime } = yield* fs.stat(file)
    return Option.exists(mtime, (time) => now - time.getTime() < freshMs)
  }).pipe(Effect.orElseSucceed(() => false))

  const refresh = Effect.fn("ModelFeed.refresh")(function* (force = false) {
    if (!source || !wanted.fetch || (!force && (yield* isFresh))) return
    yield* Effect.gen(function* () {
      if (!force && (yield* isFresh)) return
      yield* fetchAndWrite(source)
      yield* invalidate
      yield* events.publish(Event.Refreshed, {})
    }).pipe(
      exclusively,
      Effect.catchCause((cause) => Effect.logError("failed to refresh the model catalogue", { cause })),
    )
  })

  if (wanted.fetch) {
    if (source) yield* Effect.forkScoped(Effect.repeat(refresh(), Schedule.spaced("1 minute")))
    else
      yield* Effect.logInfo("no model catalogue is fetched: ZODEZIDEZ_MODELS_URL and ZODEZIDEZ_GATEWAY_URL are unset")
  }
  return Service.of({ get: () => catalogue, refresh })
})

/** Without settings, those of the environment. */
export const layerWith = (settings?: Settings) => Layer.effect(Service, make(settings))
export const layer = layerWith()
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, EffectFlock.node, EventV2.node, Platform.httpClient],
})
export const use = serviceUse(Service)
