// The settings of a location: the documents found for it and the directories that may hold more, in rising precedence.
// Nothing is merged here; each reader combines the documents for the keys that it knows.
import { basename, join, resolve } from "node:path"
import { AbsolutePath, optional } from "@zodezidez/schema/base"
import { Context, Effect, Layer, Option, Result, Schema } from "effect"
import { type ParseError, parse } from "jsonc-parser"
import { warnSkipped } from "./config/files.ts"
import { Info } from "./config/info.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import { Flag } from "./flag/flag.ts"
import * as FSUtil from "./fs-util.ts"
import * as Global from "./global.ts"
import * as Location from "./location.ts"
import * as Policy from "./policy.ts"
import * as ConfigV1 from "./v1/config/config.ts"
import { isV1, migrate } from "./v1/config/migrate.ts"

export { Info }

export const Document = Schema.Struct({
  type: Schema.Literal("document"),
  /** Absent when the document was made in memory. */
  path: optional(Schema.String),
  info: Info,
}).annotate({ identifier: "Config.Document" })
export type Document = typeof Document.Type

export const Directory = Schema.Struct({
  type: Schema.Literal("directory"),
  path: AbsolutePath,
}).annotate({ identifier: "Config.Directory" })
export type Directory = typeof Directory.Type

export type Entry = Document | Directory

export interface Interface {
  /** The same list for as long as the location's services live. */
  readonly entries: () => Effect.Effect<ReadonlyArray<Entry>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Config") {}

/** A key's value in every document that sets it. The value that wins comes last. */
export const all = <K extends keyof Info>(entries: ReadonlyArray<Entry>, key: K) =>
  entries.flatMap((entry): Array<NonNullable<Info[K]>> => {
    const value = entry.type === "document" ? entry.info[key] : undefined
    return value === undefined ? [] : [value as NonNullable<Info[K]>]
  })

/** The value of the last document that sets a key. */
export const latest = <K extends keyof Info>(entries: ReadonlyArray<Entry>, key: K) => all(entries, key).at(-1)

const fileNames = ["zodezidez.json", "zodezidez.jsonc"]
const directoryName = ".zodezidez"

const decode = Schema.decodeUnknownOption(Info)
const decodeV1 = Schema.decodeUnknownOption(ConfigV1.Info)

/** A file's settings, in the form of either generation; or why none of them count. */
export const read = (text: string): Result.Result<Info, string> => {
  const errors: Array<ParseError> = []
  // Some editors begin a file with a byte order mark.
  const value: unknown = parse(text.replace(/^\uFEFF/, ""), errors, { allowTrailingComma: true })
  if (errors[0]) return Result.fail(`It is no valid JSON at character ${errors[0].offset}`)
  const info = isV1(value) ? Option.flatMap(decodeV1(value), (first) => decode(migrate(first))) : decode(value)
  return Result.fromOption(info, () => "One of its settings has no valid form")
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const { config: global } = yield* Global.Service
  const { directory, project } = yield* Location.Service
  const policy = yield* Policy.Service

  const loadFile = Effect.fnUntraced(function* (path: string): Effect.fn.Return<Array<Document>, unknown> {
    const text = yield* fs.readFileStringSafe(path)
    if (!text) return []
    const info = read(text)
    if (Result.isSuccess(info)) return [{ type: "document", path, info: info.success }]
    yield* warnSkipped(path, info.failure)
    return []
  })

  const loadFiles = (paths: ReadonlyArray<string>) =>
    Effect.map(Effect.forEach(paths, loadFile), (documents) => documents.flat())

  const loadDirectory = Effect.fnUntraced(function* (path: string): Effect.fn.Return<Array<Entry>, unknown> {
    // The walk also finds a mere file of that name.
    const documents = (yield* fs.isDir(path)) ? yield* loadFiles(fileNames.map((name) => join(path, name))) : []
    return [...documents, { type: "directory", path: AbsolutePath.make(path) }]
  })

  const targets = [...fileNames, directoryName].reverse()
  const skipsProject = Flag.ZODEZIDEZ_DISABLE_PROJECT_CONFIG || resolve(directory) === resolve(global)
  const found = skipsProject ? [] : yield* fs.up({ targets, start: directory, stop: project.directory })
  // The search names the innermost first, which here comes last.
  const outermostFirst = found.toReversed()
  const isDirectory = (path: string) => basename(path) === directoryName
  const files = yield* loadFiles(outermostFirst.filter((path) => !isDirectory(path)))
  const directories = yield* Effect.forEach([global, ...outermostFirst.filter(isDirectory)], loadDirectory)
  const entries = [...directories[0]!, ...files, ...directories.slice(1).flat()]

  // The last statement that matches decides, and a project must not undo what the user has denied everywhere.
  yield* policy.load(all(entries.toReversed(), "experimental").flatMap(({ policies = [] }) => policies))

  return Service.of({
    entries: Effect.fn("Config.entries")(function* () {
      return entries
    }),
  })
}).pipe(Effect.orDie)

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Global.node, Location.node, Policy.node],
})
