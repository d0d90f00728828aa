// Downloads the skills that another machine publishes, for both engines. Whatever goes wrong with a source is logged: its
// skills are then missing, or stay as they were.
import { randomUUID } from "node:crypto"
import { dirname, join } from "node:path"
import { optional } from "@zodezidez/schema/base"
import { Effect, Fiber, Array as List, Schema } from "effect"
import { HttpClient } from "effect/http"
import * as FSUtil from "../fs-util.ts"
import * as AppProcess from "../process.ts"
import { withTransientReadRetry } from "../util/effect-http-client.ts"
import { errorMessage } from "../util/error-format.ts"
import * as KeyedMutex from "../util/keyed-mutex.ts"
import { isSafeRelativePath, isSafeSegment } from "../util/remote-path.ts"
import { writeAtomic } from "../util/write-atomic.ts"

/** Fetches what is new at a source, and gives the folders of its skills that are there then. */
export type Pull = (address: string) => Effect.Effect<ReadonlyArray<string>>

/** What the engines differ in. */
export interface Rules {
  /** Where the skills of a source get their folders. */
  readonly folder: (base: string) => string
  /** A skill must have one of these. */
  readonly entryFiles: (name: string) => ReadonlyArray<string>
  readonly log: {
    readonly fetching?: (index: string) => Effect.Effect<void>
    readonly incomplete?: (index: string, skill: string) => Effect.Effect<void>
    readonly indexFailed: (
      source: { readonly address: string; readonly index: string },
      error: string,
    ) => Effect.Effect<void>
    readonly fileFailed: (url: string, error: string) => Effect.Effect<void>
  }
}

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

/** An address drops tabs and line ends, so a path that is safe on disk can still name another server. */
const isSafe = (base: URL, { name, files }: IndexEntry) =>
  isSafeSegment(name) &&
  files.every((file) => isSafeRelativePath(file) && URL.parse(file, base.href)?.origin === base.origin)

export const make = Effect.fnUntraced(function* ({ folder, entryFiles, log }: Rules) {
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
    if (log.fetching) yield* log.fetching(url.href)
    const { skills } = yield* decodeIndex((yield* fetch(url, "application/json")).toString())
    return skills
  }, Effect.timeout(limits.index))

  /** Gives whether the file is there. One that is there already is not fetched again. */
  const download = Effect.fn("SkillDiscovery.download")(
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
        Effect.catch((error) => Effect.as(log.fileFailed(url.href, errorMessage(error)), false)),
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
    const target = join(folder(base.href), name)
    return Effect.gen(function* () {
      const stored = yield* Effect.orElseSucceed(fs.readFileString(join(target, versionFile)), () => undefined)
      if (version === undefined || version === stored) yield* downloadAll(base, entry, target)
      else yield* refresh(base, entry, version, target)
    }).pipe(
      Effect.catch((error) => Effect.logError("failed to refresh skill", { skill: name, error: errorMessage(error) })),
      folders.withLock(target),
    )
  }

  const isComplete = ({ name, files }: IndexEntry) => entryFiles(name).some((file) => files.includes(file))

  const isThere = Effect.fnUntraced(function* (root: string, name: string) {
    return (yield* Effect.forEach(entryFiles(name), (file) => fs.existsSafe(join(root, name, file)))).includes(true)
  })

  const pullFrom = Effect.fnUntraced(function* (address: string) {
    const base = yield* Effect.try({ try: () => new URL(address), catch: (error) => error })
    const index = new URL("index.json", base)
    const published = yield* fetchIndex(index)
    for (const entry of published)
      if (log.incomplete && !isComplete(entry)) yield* log.incomplete(index.href, entry.name)
    const usable = published.filter((entry) => isComplete(entry) && isSafe(base, entry))
    const entries = List.dedupeWith(usable, (a, b) => a.name === b.name)

    // What takes longer goes on and is there the next time.
    const downloads = Effect.forEach(entries, (entry) => synchronize(base, entry), { concurrency: 4, discard: true })
    const running = yield* Effect.forkIn(downloads, scope)
    yield* Effect.timeoutOption(Fiber.await(running), limits.downloads)
    const root = folder(base.href)
    return (yield* Effect.filter(entries, ({ name }) => isThere(root, name))).map(({ name }) => join(root, name))
  })

  const pull: Pull = (address) => {
    const base = `${address.replace(/\/$/, "")}/`
    return Effect.catch(pullFrom(base), (error) =>
      Effect.as(log.indexFailed({ address, index: `${base}index.json` }, errorMessage(error)), []),
    )
  }
  return pull
})
