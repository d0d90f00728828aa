// Keeps copies of the skills that other machines publish. Whatever goes wrong with a source is logged: its skills are
// then missing, or stay as they were.
import { randomUUID } from "node:crypto"
import { dirname, join } from "node:path"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as AppProcess from "@zodezidez/core/process"
import { isSafeRelativePath, isSafeSegment } from "@zodezidez/core/skill/remote-path"
import { withTransientReadRetry } from "@zodezidez/core/util/effect-http-client"
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as KeyedMutex from "@zodezidez/core/util/keyed-mutex"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { optional } from "@zodezidez/schema/base"
import { Context, Effect, Fiber, Layer, Schema } from "effect"
import { HttpClient } from "effect/http"

export interface Interface {
  /** Fetches what is new at a source, and gives the folders of its skills that are there then. */
  readonly pull: (address: string) => Effect.Effect<ReadonlyArray<string>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SkillDiscovery") {}

/** Every downloaded skill has a folder here. */
export const folder = join(Global.Path.cache, "skills")

const entryFile = "SKILL.md"
const versionFile = ".zodezidez-version"
const maximumBytes = 64 * 1024 * 1024

/** The first prompt of a project waits for its skills. */
const limits = { index: "5 seconds", downloads: "10 seconds", file: "2 minutes" } as const

const IndexEntry = Schema.Struct({
  name: Schema.String,
  files: Schema.Array(Schema.String),
  version: optional(Schema.String),
})
type IndexEntry = typeof IndexEntry.Type
const decodeIndex = Schema.decodeUnknownEffect(
  Schema.fromJsonString(Schema.Struct({ skills: Schema.Array(IndexEntry) })),
)

const isIncomplete = ({ files }: IndexEntry) => !files.includes(entryFile)
const isSafe = ({ name, files }: IndexEntry) => isSafeSegment(name) && files.every(isSafeRelativePath)

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const http = HttpClient.filterStatusOk(withTransientReadRetry(yield* HttpClient.HttpClient))
  const scope = yield* Effect.scope
  const folders = KeyedMutex.makeUnsafe()

  const fetch = Effect.fnUntraced(function* (url: URL, accept = "*/*") {
    const response = yield* http.get(url, { headers: { accept } })
    const { buffer, truncated } = yield* AppProcess.collectStream(response.stream, maximumBytes)
    return truncated ? yield* Effect.fail(new Error(`More than ${maximumBytes} bytes`)) : buffer
  })

  const fetchIndex = Effect.fnUntraced(function* (url: URL) {
    yield* Effect.logInfo("fetching index", { url: url.href })
    const { skills } = yield* decodeIndex((yield* fetch(url, "application/json")).toString())
    return skills
  }, Effect.timeout(limits.index))

  /** Gives whether the file is there. One that is there already is not fetched again. */
  const download = Effect.fnUntraced(
    function* (url: URL, destination: string) {
      if (yield* fs.existsSafe(destination)) return true
      const content = yield* fetch(url)
      yield* fs.ensureDir(dirname(destination))
      yield* Effect.tryPromise({ try: () => writeAtomic(destination, content), catch: (error) => error })
      return true
    },
    (effect, url) =>
      effect.pipe(
        Effect.timeout(limits.file),
        Effect.catch((error) =>
          Effect.as(Effect.logError("failed to download", { url: url.href, error: errorMessage(error) }), false),
        ),
      ),
  )

  const downloadAll = Effect.fnUntraced(function* (base: URL, { name, files }: IndexEntry, target: string) {
    const source = new URL(`${encodeURIComponent(name)}/`, base)
    const one = (file: string) => download(new URL(file, source), join(target, file))
    const downloaded = yield* Effect.forEach(files, one, { concurrency: 8 })
    return downloaded.every(Boolean)
  })

  /** Puts a complete new copy in the place of the old one, or leaves everything as it is. */
  const replace = (copy: string, target: string) =>
    Effect.gen(function* () {
      const old = `${target}.old-${randomUUID()}`
      const hasOld = yield* fs.existsSafe(target)
      if (hasOld) yield* fs.rename(target, old)
      yield* Effect.onError(fs.rename(copy, target), () =>
        hasOld ? Effect.ignore(fs.rename(old, target)) : Effect.void,
      )
      if (hasOld) yield* Effect.ignore(fs.remove(old, { recursive: true }))
    }).pipe(Effect.uninterruptible)

  const refresh = Effect.fnUntraced(function* (base: URL, entry: IndexEntry, version: string, target: string) {
    const copy = `${target}.tmp-${randomUUID()}`
    yield* Effect.gen(function* () {
      if (!(yield* downloadAll(base, entry, copy))) return
      yield* fs.writeFileString(join(copy, versionFile), version)
      yield* replace(copy, target)
    }).pipe(Effect.ensuring(Effect.ignore(fs.remove(copy, { recursive: true, force: true }))))
  })

  const synchronize = (base: URL, entry: IndexEntry) => {
    const { name, version } = entry
    const target = join(folder, name)
    return Effect.gen(function* () {
      const stored = yield* Effect.orElseSucceed(fs.readFileString(join(target, versionFile)), () => undefined)
      if (version === undefined || version === stored) yield* downloadAll(base, entry, target)
      else yield* refresh(base, entry, version, target)
    }).pipe(
      Effect.catch((error) => Effect.logError("failed to refresh skill", { skill: name, error: errorMessage(error) })),
      folders.withLock(target),
    )
  }

  const pull = Effect.fn("Discovery.pull")(
    function* (address: string) {
      const base = yield* Effect.try({ try: () => new URL(`${address.replace(/\/$/, "")}/`), catch: (error) => error })
      const index = new URL("index.json", base)
      const published = yield* fetchIndex(index)
      for (const { name } of published.filter(isIncomplete)) {
        yield* Effect.logWarning("skill entry missing SKILL.md", { url: index.href, skill: name })
      }
      const entries = published.filter((entry) => !isIncomplete(entry) && isSafe(entry))

      // What takes longer goes on and is there for the next instance.
      const downloads = Effect.forEach(entries, (entry) => synchronize(base, entry), { concurrency: 4, discard: true })
      const running = yield* Effect.forkIn(downloads, scope)
      yield* Effect.timeoutOption(Fiber.await(running), limits.downloads)
      const folders = entries.map(({ name }) => join(folder, name))
      return yield* Effect.filter(folders, (each) => fs.existsSafe(join(each, entryFile)))
    },
    (effect, address) =>
      Effect.catch(effect, (error) =>
        Effect.as(Effect.logError("failed to fetch index", { url: address, error: errorMessage(error) }), []),
      ),
  )

  return Service.of({ pull })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Platform.httpClient] })
