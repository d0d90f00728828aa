// How this system writes files of its own: whole, or not at all. A reader never sees half a file, a crash leaves the
// old one, and changes of one file wait for each other.
import { randomUUID } from "node:crypto"
import { open, readFile, rename, rm, stat } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import * as KeyedMutex from "./keyed-mutex.ts"
import { unlessMissing } from "./missing.ts"
import { realTarget } from "./real-path.ts"

export interface WriteOptions {
  /** The file's mode from the moment it exists. Without it, an existing file keeps the mode it has. */
  readonly mode?: number | undefined
}

/** Replaces a file by a complete new one. A symbolic link stays; the file that it names is replaced. */
export const writeAtomic = async (path: string, content: string | Uint8Array, options: WriteOptions = {}) => {
  const target = await realTarget(path)
  const known = await unlessMissing(stat(target))
  const mode = options.mode ?? (known && known.mode & 0o777)
  const temporary = join(dirname(target), `.${basename(target)}.${randomUUID()}.tmp`)
  try {
    const file = await open(temporary, "wx", mode ?? 0o666)
    try {
      // The mode given to `open` loses what the process's mask takes away.
      if (mode !== undefined) await file.chmod(mode)
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

const files = KeyedMutex.makeUnsafe()

/** Runs a task while no other change of the same file runs in this process, whatever path names the file. */
export const withFileLock =
  (path: string) =>
  <A, E, R>(effect: Effect.Effect<A, E, R>) =>
    Effect.flatMap(
      Effect.promise(() => realTarget(path)),
      (target) => files.withLock(target)(effect),
    )

/**
 * Reads a file, changes its text and replaces it, under the file's lock. A missing file is `undefined`; any other
 * failure to read ends the update, so that nothing is written over a file that could not be read. Returning
 * `undefined` leaves the file as it is.
 */
export const updateFile = <E, R>(
  path: string,
  change: (text: string | undefined) => Effect.Effect<string | undefined, E, R>,
  options: WriteOptions = {},
): Effect.Effect<void, E | UpdateError, R> =>
  Effect.gen(function* () {
    const text = yield* attempt(path, () => unlessMissing(readFile(path, "utf8")))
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
