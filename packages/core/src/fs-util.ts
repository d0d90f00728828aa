// The file-system service: the platform's own operations, and beside them safe reads, JSON, searches upwards and glob.
import { readdir } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Context, Effect, FileSystem, Layer, PlatformError, Schema } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as Platform from "./effect/app-node-platform.ts"
import { serviceUse } from "./effect/service-use.ts"
import { isForeign } from "./util/foreign.ts"
import * as Glob from "./util/glob.ts"
import * as Path from "./util/path.ts"

export { mimeType } from "./util/mime-type.ts"
export { contains, normalizePath, normalizePathPattern, overlaps, resolve, windowsPath } from "./util/path.ts"

/**
 * The failure of work that goes through `attempt`; the platform's own operations fail with a
 * `PlatformError` instead.
 */
export class FileSystemError extends Schema.TaggedError<FileSystemError>()("FileSystemError", {
  method: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    // An `Error` gives its message, any other truthy cause its text. For `readJson` and an error
    // "bad" the message ends in "readJson: bad"; without a cause it ends in "readJson", with no
    // colon.
    const detail = this.cause instanceof Error ? this.cause.message : this.cause ? String(this.cause) : ""
    return `Filesystem operation failed: ${this.method}${detail && `: ${detail}`}`
  }
}

type Failure = PlatformError.PlatformError
type Content = string | Uint8Array

export interface DirectoryEntry {
  readonly name: string
  /** Links are not followed: whatever one points to, it is a "symlink". */
  readonly type: "directory" | "symlink" | "file" | "other"
}

interface Additions {
  /**
   * False also when the check itself fails, so false does not prove that nothing is there.
   */
  readonly existsSafe: (path: string) => Effect.Effect<boolean>
  /** The text, or undefined when the file is not there or may not be read. */
  readonly readFileStringSafe: (path: string) => Effect.Effect<string | undefined, Failure>
  /**
   * Like `isFile`, false for a missing path and for one that cannot be examined, never a failure.
   */
  readonly isDir: (path: string) => Effect.Effect<boolean>
  readonly isFile: (path: string) => Effect.Effect<boolean>
  readonly readDirectoryEntries: (path: string) => Effect.Effect<ReadonlyArray<DirectoryEntry>, FileSystemError>
  readonly resolve: (path: string) => Effect.Effect<string>
  /**
   * Reading fails with the platform's error, parsing with a `FileSystemError`. The shape of the
   * value is not checked, hence `unknown`.
   */
  readonly readJson: (path: string) => Effect.Effect<unknown, Failure | FileSystemError>
  /**
   * Unlike `writeWithDirs`, this does not create missing directories.
   */
  readonly writeJson: (path: string, value: unknown, mode?: number) => Effect.Effect<void, Failure>
  readonly ensureDir: (path: string) => Effect.Effect<void, Failure>
  /** Writes in place, creating missing directories: the way to write files of the user's project. */
  readonly writeWithDirs: (path: string, content: Content, mode?: number) => Effect.Effect<void, Failure>
  readonly glob: (pattern: string, options?: Glob.Options) => Effect.Effect<Array<string>, FileSystemError>
  /** The searches upwards leave out what lies above the start and is a stranger's. */
  readonly findUp: (target: string, start: string, stop?: string) => Effect.Effect<Array<string>, Failure>
  readonly up: (options: UpOptions) => Effect.Effect<Array<string>, Failure>
  /**
   * Has no failure in its type, because a folder that cannot be searched counts as one without
   * matches.
   */
  readonly globUp: (pattern: string, start: string, stop?: string) => Effect.Effect<Array<string>>
  readonly globMatch: (pattern: string, path: string) => boolean
}

export interface UpOptions {
  readonly targets: ReadonlyArray<string>
  readonly start: string
  readonly stop?: string | undefined
}

/**
 * An addition takes the place of a platform operation of the same name; `Omit` lets its signature
 * differ.
 */
export interface Interface extends Omit<FileSystem.FileSystem, keyof Additions>, Additions {}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/FileSystem") {}

/** Whether a platform failure has this reason. */
export const hasReason = (error: Failure, reason: PlatformError.SystemErrorTag) => error.reason._tag === reason

/** What an operation on a file gives, or undefined when there is no such file. */
export const unlessMissing = <A, R>(effect: Effect.Effect<A, Failure, R>): Effect.Effect<A | undefined, Failure, R> =>
  Effect.catchIf(
    effect,
    (error) => hasReason(error, "NotFound"),
    () => Effect.undefined,
  )

export const warnForeign = (path: string) => Effect.logWarning("skipped what belongs to another user", { path })

/** The paths that may be used, of those found in an opened folder and above it. */
export const withoutForeign = (paths: ReadonlyArray<string>, opened: string): Effect.Effect<Array<string>> =>
  Effect.filter(paths, (path) => (isForeign(path, opened) ? Effect.as(warnForeign(path), false) : Effect.succeed(true)))

/**
 * Takes synchronous and asynchronous work alike: a throw from `JSON.parse` and a rejected
 * `readdir` both become a `FileSystemError` that names the method.
 */
const attempt = <A>(method: string, run: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => run(), catch: (cause) => new FileSystemError({ method, cause }) })

/** The platform names few of the system's reasons. A full disk is none of them, and would be "Unknown". */
const withReason = <A>(writing: Effect.Effect<A, Failure>) =>
  Effect.mapError(writing, (error) => {
    const { reason } = error
    // Reasons that the platform does name pass through untouched, since callers such as
    // `unlessMissing` and `ensureDir` decide by them.
    if (reason._tag !== "Unknown" || !(reason.cause instanceof Error)) return error
    // The tag stays "Unknown"; what changes is the description, which now carries the system's own
    // message.
    return PlatformError.systemError({ ...reason, description: reason.cause.message })
  })

export const make = Effect.gen(function* () {
  const platform = yield* FileSystem.FileSystem
  // The operations below must call `fs`, not `platform`, or their write errors would lose the
  // system's message.
  const fs: FileSystem.FileSystem = {
    ...platform,
    makeDirectory: (...call) => withReason(platform.makeDirectory(...call)),
    writeFile: (...call) => withReason(platform.writeFile(...call)),
    writeFileString: (...call) => withReason(platform.writeFileString(...call)),
  }

  const existsSafe = (path: string) => Effect.orElseSucceed(fs.exists(path), () => false)
  const hasType = (type: FileSystem.File.Type) => (path: string) =>
    fs.stat(path).pipe(
      Effect.map((info) => info.type === type),
      Effect.orElseSucceed(() => false),
    )
  const isDir = hasType("Directory")

  const write = (path: string, content: Content) =>
    typeof content === "string" ? fs.writeFileString(path, content) : fs.writeFile(path, content)

  // Without a mode the permissions stay as the write left them.
  const setMode = (path: string, mode: number | undefined) => (mode === undefined ? Effect.void : fs.chmod(path, mode))

  // Lists each target in each folder, then keeps what exists and finally drops what is a
  // stranger's. The nearest folder comes first, and within it the order of `targets` holds: `x`
  // and `y` from `/r/a` up to `/r` give `/r/a/x`, `/r/a/y`, `/r/x`, `/r/y`. If an existence check
  // fails, the whole search fails.
  const up = ({ targets, start, stop }: UpOptions) =>
    Effect.filter(
      [...Path.ancestors(start, stop)].flatMap((folder) => targets.map((target) => join(folder, target))),
      (path) => fs.exists(path),
    ).pipe(Effect.flatMap((found) => withoutForeign(found, start)))

  // The spread has to come first, so that the additions after it win over platform operations of
  // the same name.
  return Service.of({
    ...fs,
    existsSafe,
    readFileStringSafe: (path) =>
      Effect.catchIf(
        fs.readFileString(path),
        (error) => hasReason(error, "NotFound") || hasReason(error, "PermissionDenied"),
        () => Effect.undefined,
      ),
    isDir,
    isFile: hasType("File"),
    // The entries bring their kinds along, so no further call per entry is needed. They describe a
    // link itself, which is why a link to a directory is not taken for a directory.
    readDirectoryEntries: (path) =>
      attempt("readDirectoryEntries", async () =>
        (await readdir(path, { withFileTypes: true })).map((entry) => ({
          name: entry.name,
          type: entry.isDirectory()
            ? "directory"
            : entry.isSymbolicLink()
              ? "symlink"
              : entry.isFile()
                ? "file"
                : "other",
        })),
      ),
    resolve: (path) => Effect.sync(() => Path.resolve(path)),
    readJson: (path) =>
      Effect.flatMap(fs.readFileString(path), (text) => attempt("readJson", () => JSON.parse(text) as unknown)),
    writeJson: (path, value, mode) =>
      Effect.andThen(fs.writeFileString(path, JSON.stringify(value, null, 2)), setMode(path, mode)),
    // "AlreadyExists" does not tell whether a directory or a file is in the way, so the path is
    // looked at again. For anything but a directory the original error is passed on.
    ensureDir: (path) =>
      Effect.catchIf(
        fs.makeDirectory(path, { recursive: true }),
        (error) => hasReason(error, "AlreadyExists"),
        (error) => Effect.flatMap(isDir(path), (exists) => (exists ? Effect.void : Effect.fail(error))),
      ),
    // Writes first and makes directories only after "NotFound", so the usual case needs no extra
    // call. The second write is the last attempt, and other reasons, such as a file where a
    // directory should be, fail at once. The mode is set after whichever write succeeded.
    writeWithDirs: (path, content, mode) =>
      write(path, content).pipe(
        Effect.catchIf(
          (error) => hasReason(error, "NotFound"),
          () => Effect.andThen(fs.makeDirectory(dirname(path), { recursive: true }), write(path, content)),
        ),
        Effect.andThen(setMode(path, mode)),
      ),
    glob: (pattern, options) => attempt("glob", () => Glob.scan(pattern, options)),
    findUp: (target, start, stop) => up({ targets: [target], start, stop }),
    up,
    // Scans each folder separately, the nearest first. Absolute results keep matches from
    // different folders apart once they are flattened into one list, and the check for foreign
    // files needs full paths.
    globUp: (pattern, start, stop) =>
      Effect.forEach([...Path.ancestors(start, stop)], (cwd) =>
        Effect.orElseSucceed(
          attempt("glob", () => Glob.scan(pattern, { cwd, absolute: true, dot: true })),
          (): Array<string> => [],
        ),
      ).pipe(Effect.flatMap((found) => withoutForeign(found.flat(), start))),
    globMatch: Glob.match,
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Platform.filesystem] })
/**
 * Gives access to single operations without asking for the service first, as in
 * `use.readDirectoryEntries(path)`.
 */
export const use = serviceUse(Service)
