// JSON documents as files, one for each key. Sessions live in the database now; the file changes that a revert undid are
// still kept here, and the documents of earlier versions are brought into this layout.
import { dirname, join, sep } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { Context, Effect, Layer, type PlatformError, RcMap, TxReentrantLock } from "effect"
import * as Git from "../git/index.ts"
import { type Documents, migrate } from "./migration.ts"
import { NotFoundError } from "./not-found.ts"

export { NotFoundError } from "./not-found.ts"

/** The path of a document below the store's directory, without its ending. */
export type Key = ReadonlyArray<string>

type Failure = FSUtil.FileSystemError | PlatformError.PlatformError

export interface Interface {
  readonly read: (key: Key) => Effect.Effect<unknown, NotFoundError | Failure>
  readonly write: (key: Key, value: unknown) => Effect.Effect<void, Failure>
  /** Lets `change` modify the document in place, and gives the result. */
  readonly update: (key: Key, change: (document: any) => void) => Effect.Effect<unknown, NotFoundError | Failure>
  readonly remove: (key: Key) => Effect.Effect<void, Failure>
  /** The keys below a prefix. */
  readonly list: (prefix: Key) => Effect.Effect<ReadonlyArray<Key>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Storage") {}

/**
 * A `FileSystemError` does not count as missing, so `read` hands it on unchanged and only a file
 * that isn't there becomes a `NotFoundError`.
 */
const isMissing = (error: Failure) => error._tag === "PlatformError" && FSUtil.hasReason(error, "NotFound")

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const root = join(Global.Path.data, "storage")
  // One lock for each path, shared by everyone who uses that path at the same moment. The map
  // counts its users and drops a lock with the last of them, so it doesn't grow with the number of
  // keys.
  const locks = yield* RcMap.make({ lookup: (_path: string) => TxReentrantLock.make() })

  // The last part of the key names the file and the others are folders: `["a", "b"]` becomes
  // `a/b.json` below the root.
  const pathOf = (key: Key) => `${join(root, ...key)}.json`
  // Plain access without locks and without waiting for `ready`. The migration works through this
  // object, and `ready` is that migration, so waiting for it here would never end.
  const documents: Documents = {
    root,
    read: fs.readJson,
    write: (key, value) => {
      const path = pathOf(key)
      const replace = Effect.tryPromise({
        // Serialising happens inside `try`, so a value that JSON cannot hold, such as a cyclic
        // one, fails as a `FileSystemError` and the file stays as it was.
        try: () => writeAtomic(path, JSON.stringify(value, null, 2)),
        catch: (cause) => new FSUtil.FileSystemError({ method: "writeJson", cause }),
      })
      return Effect.andThen(fs.ensureDir(dirname(path)), replace)
    },
  }

  const read = (path: string) =>
    Effect.catchIf(fs.readJson(path), isMissing, () =>
      Effect.fail(new NotFoundError({ message: `Resource not found: ${path}` })),
    )

  // Nothing is migrated until the first operation asks for it; later ones get the remembered
  // result, and those that come meanwhile wait. An interrupted caller cannot stop the migration
  // halfway.
  const ready = yield* Effect.cached(Effect.uninterruptible(migrate(documents, fs, yield* Git.Service)))
  const locked = <A, E>(
    key: Key,
    lock: typeof TxReentrantLock.withReadLock,
    run: (path: string) => Effect.Effect<A, E>,
  ) => {
    const path = pathOf(key)
    return Effect.gen(function* () {
      yield* ready
      // The scope around this keeps the lock in the map until `run` has ended. If it closed
      // earlier, the next caller could be given a new lock for the same path and run at the same
      // time.
      return yield* lock(yield* RcMap.get(locks, path), run(path))
    }).pipe(Effect.scoped)
  }

  return Service.of({
    read: (key) => locked(key, TxReentrantLock.withReadLock, read),
    write: (key, value) => locked(key, TxReentrantLock.withWriteLock, () => documents.write(key, value)),
    update: (key, change) =>
      locked(key, TxReentrantLock.withWriteLock, (path) =>
        Effect.gen(function* () {
          // Reading under the write lock keeps two updates from starting at the same state and
          // losing one change. A missing document fails here, before `change` is called.
          const document = yield* read(path)
          change(document)
          yield* documents.write(key, document)
          return document
        }),
      ),
    remove: Effect.fn("Storage.remove")((key) =>
      locked(key, TxReentrantLock.withWriteLock, (path) => fs.remove(path, { force: true })),
    ),
    list: Effect.fn("Storage.list")(function* (prefix) {
      // Takes no lock, as it reads only names; but before the migration has ended, documents could
      // still be absent from this layout.
      yield* ready
      // A prefix without a folder gives an empty list, as does any other failure of the search.
      const files = yield* Effect.orElseSucceed(
        fs.glob("**/*.json", { cwd: join(root, ...prefix) }),
        (): Array<string> => [],
      )
      // The paths are relative to the prefix: for `["a"]`, the file `b/c.json` loses its five last
      // characters and becomes `["a", "b", "c"]`.
      return files
        .map((file) => [...prefix, ...file.slice(0, -".json".length).split(sep)])
        .sort((a, b) => a.join("/").localeCompare(b.join("/")))
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Git.node] })
