// What the tools that change files of the project have in common. The user sees a change before it is made; what is
// written is what they saw, and only over the file that they saw it for.
import { isUtf8 } from "node:buffer"
import { stat } from "node:fs/promises"
import * as FSUtil from "@zodezidez/core/fs-util"
import { touchCommands } from "@zodezidez/core/permission/command-places"
import * as Bom from "@zodezidez/core/util/bom"
import { fileDiff, trimDiff } from "@zodezidez/core/util/file-diff"
import { normalizePath } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import { restoreFile } from "@zodezidez/core/util/restore-file"
import { Edited } from "@zodezidez/schema/filesystem"
import * as Watcher from "@zodezidez/schema/filesystem-watcher"
import { Effect } from "effect"
import * as Config from "../../config/config.ts"
import { pluginSpecifier } from "../../config/plugin.ts"
import { isPathPluginSpec, toPath } from "../../config/plugin-spec.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Format from "../../format/index.ts"
import * as Diagnostic from "../../lsp/diagnostic.ts"
import * as LSP from "../../lsp/lsp.ts"
import { fail, type Metadata, type ToolContext } from "../tool.ts"
import { rulePaths } from "./project-path.ts"

/** The bytes of a file, or undefined when there is none. */
export type Snapshot = Uint8Array | undefined

export type Diagnostics = Readonly<Record<string, ReadonlyArray<Diagnostic.Diagnostic>>>

type WatcherEvent = "add" | "change" | "unlink"

interface Change {
  readonly path: string
  readonly snapshot: Snapshot
  readonly after: Bom.Marked
  /** For the user. */
  readonly diff: string
}

/** Throws when it is in another encoding: to write such a text back would change all of it. */
export const readText = (path: string, snapshot: Uint8Array) => {
  if (!isUtf8(snapshot)) throw new Error(`Cannot edit ${path}: it is not a UTF-8 text file`)
  return Bom.decode(snapshot)
}

const withoutReturns = (text: string) => text.replaceAll("\r\n", "\n")

/**
 * When a file changed last. A change that found what a command of the agent had just left can't be undone without it: nobody
 * knows the file from before, unless a snapshot has it.
 */
export const changedAt = (path: string) =>
  Effect.promise(() =>
    stat(path).then(
      ({ ctimeMs }) => ctimeMs,
      () => undefined,
    ),
  )

/** The diff for people, who don't care about line breaks. */
export const readableDiff = (path: string, before: string, after: string) =>
  trimDiff(fileDiff(path, withoutReturns(before), withoutReturns(after)).patch)

/** The errors that language servers see in a file, as the model reads them; empty when there are none. */
export const errorsOf = (diagnostics: Diagnostics, path: string) =>
  Diagnostic.report(path, diagnostics[normalizePath(path)] ?? [])

const isEqual = (a: Snapshot, b: Snapshot) => (a && b ? Buffer.compare(a, b) === 0 : a === b)

const wasChanged = (path: string) =>
  fail(`File ${path} was changed in the meantime. Read it again, then repeat your change.`)

export const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const fs = yield* FSUtil.Service
  const format = yield* Format.Service
  const lsp = yield* LSP.Service
  const events = yield* EventV2Bridge.Service

  const read = Effect.fnUntraced(function* (path: string): Effect.fn.Return<Snapshot, Error> {
    const info = yield* Effect.catchIf(
      fs.stat(path),
      (error) => FSUtil.hasReason(error, "NotFound"),
      () => Effect.undefined,
    )
    if (info?.type === "Directory") return yield* fail(`Path is a directory, not a file: ${path}`)
    // Reading from a pipe or a device may never end.
    if (info && info.type !== "File") return yield* fail(`Not a regular file: ${path}`)
    return info && (yield* fs.readFile(path))
  })

  /** While the user was thinking, an editor or a command may have changed the file. */
  const ensureUnchanged = Effect.fnUntraced(function* (path: string, snapshot: Snapshot) {
    if (!isEqual(yield* read(path), snapshot)) yield* wasChanged(path)
  })

  /** Writes a text and formats it. Gives the text as it then is. */
  const write = Effect.fnUntraced(function* (path: string, { text, bom }: Bom.Marked, mode?: number) {
    const before = yield* read(path)
    yield* Effect.tapError(fs.writeWithDirs(path, Bom.join(text, bom), mode), () => restoreFile(fs, path, before))
    const written = (yield* format.file(path)) ? yield* Bom.syncFile(fs, path, bom) : text
    yield* events.publish(Edited, { file: path })
    return written
  })

  const announce = (file: string, event: WatcherEvent) => events.publish(Watcher.Event.Updated, { file, event })

  /** Asks for the change of all these files at once. */
  const ask = Effect.fnUntraced(function* (
    context: ToolContext,
    paths: ReadonlyArray<string>,
    patterns: ReadonlyArray<string>,
    metadata: Metadata,
  ) {
    const { directory } = yield* InstanceState.context
    const settings = yield* config.get()
    const plugins = (settings.plugin ?? []).map(pluginSpecifier).filter(isPathPluginSpec).map(toPath)
    const asCommand = yield* Effect.promise(() => touchCommands(paths, { directory, plugins, programs: [settings] }))
    const consent = asCommand ? { always: [], asCommand } : { always: ["*"] }
    const places = Effect.promise(() => Promise.all(paths.map(realOrGiven)))
    const approved = yield* places
    yield* context.ask({ permission: "edit", patterns, metadata, ...consent })
    // A link that has come since would lead the change to where nobody allowed it.
    const now = yield* places
    const moved = paths.find((_, index) => now[index] !== approved[index])
    if (moved !== undefined) yield* wasChanged(moved)
  })

  /** Asks for a change of one file and makes it. Gives the text as it is in the end. */
  const apply = Effect.fnUntraced(function* (context: ToolContext, { path, snapshot, after, diff }: Change) {
    const instance = yield* InstanceState.context
    const patterns = yield* Effect.promise(() => rulePaths(instance, path))
    yield* ask(context, [path], patterns, { filepath: path, diff })
    return yield* ensureUnchanged(path, snapshot).pipe(
      Effect.andThen(context.changes.willWrite(path)),
      // `willWrite` may have waited for a snapshot.
      Effect.andThen(ensureUnchanged(path, snapshot)),
      Effect.andThen(write(path, after)),
      Effect.tap(() => Effect.sync(() => context.changes.wrote(path))),
      Effect.tap(() => announce(path, snapshot ? "change" : "add")),
      // A write that is cut short leaves half a file.
      Effect.uninterruptible,
    )
  })

  /** What the language servers say once they know the new texts. */
  const diagnose = Effect.fnUntraced(function* (...paths: ReadonlyArray<string>) {
    for (const path of paths) yield* lsp.touchFile(path, "document")
    return yield* lsp.diagnostics()
  })

  return { read, ensureUnchanged, write, announce, ask, apply, diagnose }
})
