// The settings of a location: the documents found for it and the directories that may hold more, in rising precedence.
// Nothing is merged here; each reader combines the documents for the keys that it knows.
import { basename, join, resolve } from "node:path"
import { AbsolutePath, optional } from "@zodezidez/schema/base"
import { Context, Effect, Layer, Option, Schema } from "effect"
import { type ParseError, parse } from "jsonc-parser"
import * as Attachments from "./config/attachments.ts"
import * as Watcher from "./config/watcher.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import * as Global from "./global.ts"
import * as Location from "./location.ts"
import { isPlainObject } from "./util/merge.ts"

export const Info = Schema.Struct({
  shell: optional(
    Schema.String.annotate({ description: "Default shell to use for terminal and shell tool execution" }),
  ),
  watcher: optional(Watcher.Info.annotate({ description: "Filesystem watcher configuration" })),
  attachments: optional(Attachments.Info.annotate({ description: "Attachment processing configuration" })),
}).annotate({ identifier: "Config.Info" })
export type Info = typeof Info.Type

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

/** The value of every document that sets a key, the one that wins last. */
export const all = <K extends keyof Info>(entries: ReadonlyArray<Entry>, key: K) =>
  entries.flatMap((entry): Array<NonNullable<Info[K]>> => {
    const value = entry.type === "document" ? entry.info[key] : undefined
    return value === undefined ? [] : [value as NonNullable<Info[K]>]
  })

/** The value of the last document that sets a key. */
export const latest = <K extends keyof Info>(entries: ReadonlyArray<Entry>, key: K) => all(entries, key).at(-1)

const fileNames = ["zodezidez.json", "zodezidez.jsonc"]
const directoryName = ".zodezidez"

// These exist in files of the first generation only.
const firstGenerationKeys = [
  ...["logLevel", "server", "command", "reference", "snapshot", "plugin", "autoshare", "disabled_providers"],
  ...["enabled_providers", "small_model", "mode", "agent", "provider", "permission", "tools", "attachment", "layout"],
]

const migrate = (value: unknown) => {
  if (!isPlainObject(value) || !firstGenerationKeys.some((key) => Object.hasOwn(value, key))) return value
  const { attachments: _, attachment, ...rest } = value
  return attachment === undefined ? rest : { ...rest, attachments: attachment }
}

const decode = Schema.decodeUnknownOption(Info)

/** A file's settings; nothing when any of it can't be understood. */
export const read = (text: string): Info | undefined => {
  const errors: Array<ParseError> = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  return errors.length === 0 ? Option.getOrUndefined(decode(migrate(value))) : undefined
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const { config: global } = yield* Global.Service
  const { directory, project } = yield* Location.Service

  const loadFiles = (paths: ReadonlyArray<string>) =>
    Effect.forEach(paths, (path) =>
      Effect.map(fs.readFileStringSafe(path), (text): Array<Document> => {
        const info = text === undefined ? undefined : read(text)
        return info ? [{ type: "document", path, info }] : []
      }),
    ).pipe(Effect.map((documents) => documents.flat()))

  const loadDirectory = (path: string) =>
    Effect.map(
      loadFiles(fileNames.map((name) => join(path, name))),
      (documents): Array<Entry> => [...documents, { type: "directory", path: AbsolutePath.make(path) }],
    )

  const targets = [...fileNames, directoryName].reverse()
  const isGlobal = resolve(directory) === resolve(global)
  const found = isGlobal ? [] : yield* fs.up({ targets, start: directory, stop: project.directory })
  // The search names the innermost first, which here comes last.
  const outermostFirst = found.toReversed()
  const isDirectory = (path: string) => basename(path) === directoryName
  const files = yield* loadFiles(outermostFirst.filter((path) => !isDirectory(path)))
  const directories = yield* Effect.forEach([global, ...outermostFirst.filter(isDirectory)], loadDirectory)
  const entries = [...directories[0]!, ...files, ...directories.slice(1).flat()]

  return Service.of({
    entries: Effect.fn("Config.entries")(function* () {
      return entries
    }),
  })
}).pipe(Effect.orDie)

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node, Global.node, Location.node] })
