// Reads, changes and replaces a file of this system's own as one step: changes of one file wait for each other.
import { readFile } from "node:fs/promises"
import { Effect } from "effect"
import * as KeyedMutex from "./keyed-mutex.ts"
import { unlessMissing } from "./missing.ts"
import { realTarget } from "./real-path.ts"
import { type WriteOptions, writeAtomic } from "./write-atomic.ts"

const files = KeyedMutex.makeUnsafe()

/** `withFileLock` for a path whose links are resolved already. */
export const withRealPathLock = files.withLock

/** Runs a task while no other change of the same file runs in this process, whatever path names the file. */
export const withFileLock =
  (path: string) =>
  <A, E, R>(effect: Effect.Effect<A, E, R>) =>
    Effect.flatMap(
      Effect.promise(() => realTarget(path)),
      (target) => withRealPathLock(target)(effect),
    )

export interface UpdateOptions extends WriteOptions {
  /** Takes bytes that are no UTF-8 for text too, though what they say is lost in it. */
  readonly isLenient?: boolean
}

const readText = async (path: string, { isLenient = false }: UpdateOptions) => {
  const bytes = await unlessMissing(readFile(path))
  return bytes && new TextDecoder("utf-8", { fatal: !isLenient, ignoreBOM: true }).decode(bytes)
}

/**
 * Reads a file, changes its text and replaces it, under the file's lock. A missing file is `undefined`; any other
 * failure to read ends the update, so that nothing is written over a file that could not be read. Returning
 * `undefined` leaves the file as it is.
 */
export const updateFile = <E, R>(
  path: string,
  change: (text: string | undefined) => Effect.Effect<string | undefined, E, R>,
  options: UpdateOptions = {},
): Effect.Effect<void, E | UpdateError, R> =>
  Effect.gen(function* () {
    const text = yield* attempt(path, () => readText(path, options))
    const next = yield* change(text)
    if (next !== undefined) yield* attempt(path, () => writeAtomic(path, next, options))
  }).pipe(Effect.uninterruptible, withFileLock(path))

/** The operating system's error while a file was read or replaced. */
export class UpdateError extends Error {
  readonly _tag = "FileUpdateError"
  readonly path: string

  constructor(path: string, cause: unknown) {
    super(`Could not update ${path}: ${cause instanceof Error ? cause.message : String(cause)}`, { cause })
    this.path = path
  }
}

const attempt = <A>(path: string, run: () => Promise<A>) =>
  Effect.tryPromise({ try: run, catch: (cause) => new UpdateError(path, cause) })
