// How the file tools change files of the user's project: in place, one change of a file at a time, each never
// interrupted between its look at the file and its write. A write that fails leaves the file as it was. Between the
// approval and the change others may have worked there: a path that leads elsewhere by now is refused.
import { dirname } from "node:path"
import { Context, Effect, Layer, PlatformError, Schema } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import { serviceUse } from "./effect/service-use.ts"
import * as FSUtil from "./fs-util.ts"
import type { Target } from "./location-mutation.ts"
import * as Bom from "./util/bom.ts"
import { withRealPathLock } from "./util/file-update.ts"
import { realTarget } from "./util/real-path.ts"
import { restoreFile } from "./util/restore-file.ts"

export type { Target } from "./location-mutation.ts"

export interface Result {
  readonly operation: "write" | "remove"
  readonly target: string
  readonly resource: string
  /** Whether the file was there before. */
  readonly existed: boolean
}

export class StaleContentError extends Schema.TaggedError<StaleContentError>()("FileMutation.StaleContentError", {
  path: Schema.String,
}) {}

export class TargetExistsError extends Schema.TaggedError<TargetExistsError>()("FileMutation.TargetExistsError", {
  path: Schema.String,
}) {}

type Failure = PlatformError.PlatformError
type Content = string | Uint8Array

interface Input<C = Content> {
  readonly target: Target
  readonly content: C
}

export interface Interface {
  readonly write: (input: Input) => Effect.Effect<Result, Failure>
  /**
   * Writes a byte-order mark when the file has one or the new text begins with one. `expected` are the bytes of the file
   * that may be written over, undefined when there was none.
   */
  readonly writeTextPreservingBom: (
    input: Input<string> & { readonly expected: Uint8Array | undefined },
  ) => Effect.Effect<Result, Failure | StaleContentError>
  /** Writes a new file and never over one that is there. */
  readonly create: (input: Input) => Effect.Effect<Result, Failure | TargetExistsError>
  /** Writes over a file that still holds exactly these bytes. */
  readonly writeIfUnchanged: (
    input: Input & { readonly expected: Uint8Array },
  ) => Effect.Effect<Result, Failure | StaleContentError>
  readonly remove: (input: { readonly target: Target }) => Effect.Effect<Result, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/FileMutation") {}

const badResource = (method: string, description: string) =>
  PlatformError.systemError({ _tag: "BadResource", module: "FileMutation", method, description })

/** The bytes of a regular file. Reading from a pipe or a device may never end. */
export const readRegular = Effect.fnUntraced(function* (fs: FSUtil.Interface, path: string) {
  if ((yield* fs.stat(path)).type === "File") return yield* fs.readFile(path)
  return yield* badResource("read", "Not a regular file")
})

const isEqual = (a: Uint8Array | undefined, b: Uint8Array | undefined) =>
  a && b ? Buffer.compare(a, b) === 0 : a === b

const toBytes = (content: Content) => (typeof content === "string" ? new TextEncoder().encode(content) : content)

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service

  const read = (path: string) => FSUtil.unlessMissing(readRegular(fs, path))

  /** Tells whether the file existed. */
  const replace = (path: string, content: Content, before: Uint8Array | undefined) =>
    fs.writeWithDirs(path, content).pipe(
      Effect.tapError(() => restoreFile(fs, path, before)),
      Effect.as(before !== undefined),
    )

  /** An operation that tells whether the file existed, run while no other one touches the file. */
  const operation = <I extends { readonly target: Target }, E>(
    name: string,
    run: (path: string, input: I) => Effect.Effect<boolean, E>,
    kind: Result["operation"] = "write",
  ) =>
    Effect.fn(`FileMutation.${name}`)((input: I) => {
      const { canonical, resource } = input.target
      // What is removed may itself be a link.
      const place = kind === "remove" ? dirname(canonical) : canonical
      const ensurePlace = Effect.flatMap(
        Effect.promise(() => realTarget(place).catch(() => undefined)),
        (real) => (real === place ? Effect.void : badResource(name, "Leads elsewhere since it was approved")),
      )
      return Effect.andThen(ensurePlace, run(canonical, input)).pipe(
        Effect.map((existed): Result => ({ operation: kind, target: canonical, resource, existed })),
        Effect.uninterruptible,
        withRealPathLock(canonical),
      )
    })

  return Service.of({
    write: operation("write", (path, { content }) =>
      Effect.flatMap(read(path), (before) => replace(path, content, before)),
    ),
    writeTextPreservingBom: operation("writeTextPreservingBom", (path, { content, expected }) =>
      Effect.gen(function* () {
        const before = yield* read(path)
        if (!isEqual(before, expected)) return yield* new StaleContentError({ path })
        const text = content.replace(/^\uFEFF+/, "")
        const marked = text !== content || (before !== undefined && Bom.decode(before.subarray(0, 3)).bom)
        return yield* replace(path, Bom.join(text, marked), before)
      }),
    ),
    create: operation("create", (path, { content }) => {
      const write = fs
        .writeFile(path, toBytes(content), { flag: "wx" })
        .pipe(
          Effect.mapError((error) =>
            FSUtil.hasReason(error, "AlreadyExists") ? new TargetExistsError({ path }) : error,
          ),
        )
      const create = write.pipe(
        Effect.catchIf(
          (error) => error._tag === "PlatformError" && FSUtil.hasReason(error, "NotFound"),
          () => Effect.andThen(fs.ensureDir(dirname(path)), write),
        ),
        Effect.tapErrorTag("PlatformError", () => restoreFile(fs, path, undefined)),
        Effect.as(false),
      )
      // Without free descriptors the write fails in another way than "exists", and the user's file would be discarded.
      return Effect.flatMap(fs.exists(path), (exists) => (exists ? new TargetExistsError({ path }) : create))
    }),
    writeIfUnchanged: operation("writeIfUnchanged", (path, { expected, content }) =>
      Effect.gen(function* () {
        const current = yield* readRegular(fs, path)
        if (!isEqual(current, expected)) return yield* new StaleContentError({ path })
        return yield* replace(path, content, current)
      }),
    ),
    remove: operation(
      "remove",
      (path) => Effect.map(FSUtil.unlessMissing(Effect.as(fs.remove(path), true)), (removed) => removed ?? false),
      "remove",
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node] })
export const use = serviceUse(Service)
