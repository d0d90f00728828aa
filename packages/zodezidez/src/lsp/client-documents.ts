// The documents that one language server has open. They hold what is on disk: opening a document again sends its new
// text.
import { isAbsolute, resolve } from "node:path"
import * as KeyedMutex from "@zodezidez/core/util/keyed-mutex"
import { normalizePath } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import * as Filesystem from "../util/filesystem.ts"
import { languageId } from "./language.ts"
import { toUri } from "./uri.ts"

const FILE_CHANGE_CREATED = 1
const FILE_CHANGE_CHANGED = 2
const TEXT_DOCUMENT_SYNC_INCREMENTAL = 2

interface Document {
  readonly version: number
  /** Where the text that the server has ends. */
  readonly end: ReturnType<typeof endPosition>
}

interface Options {
  /** Where relative paths begin. */
  readonly directory: string
  /** Hands a notification to the connection; settles when it is written. */
  readonly notify: (method: string, params: object) => Promise<void>
  /** Called before a document is opened for the first time. */
  readonly onOpen: (path: string) => void
}

/** The position behind the last character. */
export const endPosition = (text: string) => {
  const lines = text.split(/\r\n|\r|\n/)
  return { line: lines.length - 1, character: lines.at(-1)!.length }
}

export class ClientDocuments {
  /** How the server wants to hear of changes. */
  syncKind: unknown
  readonly #files = new Map<string, Document>()
  readonly #opening = KeyedMutex.makeUnsafe()
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  resolve(path: string) {
    return normalizePath(isAbsolute(path) ? path : resolve(this.#options.directory, path))
  }

  /** Gives the version that the server now has. */
  open(path: string): Effect.Effect<number, unknown> {
    const file = this.resolve(path)
    return Effect.gen({ self: this }, function* () {
      const text = yield* attempt(() => Filesystem.readText(file))
      // Both messages are handed over in one step, so whoever stops waiting for them leaves no half-opened document.
      yield* attempt(() => this.#send(file, text))
      return this.#files.get(file)!.version
    }).pipe(this.#opening.withLock(file))
  }

  #send(file: string, text: string) {
    const { notify, onOpen } = this.#options
    const uri = toUri(file)
    const known = this.#files.get(file)
    const version = known ? known.version + 1 : 0
    this.#files.set(file, { version, end: endPosition(text) })
    const type = known ? FILE_CHANGE_CHANGED : FILE_CHANGE_CREATED
    const watched = notify("workspace/didChangeWatchedFiles", { changes: [{ uri, type }] })
    if (!known) onOpen(file)
    const document = known
      ? notify("textDocument/didChange", {
          textDocument: { uri, version },
          contentChanges: [this.#change(known, text)],
        })
      : notify("textDocument/didOpen", { textDocument: { uri, languageId: languageId(file), version, text } })
    return Promise.all([watched, document])
  }

  #change({ end }: Document, text: string) {
    if (this.syncKind !== TEXT_DOCUMENT_SYNC_INCREMENTAL) return { text }
    return { range: { start: { line: 0, character: 0 }, end }, text }
  }
}

const attempt = <A>(run: () => Promise<A>) => Effect.tryPromise({ try: run, catch: (cause) => cause })
