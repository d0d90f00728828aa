// How the file tools change files of the user's project: in place, one change of a file at a time, each never
// interrupted between its look at the file and its write.
import { dirname } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import { serviceUse } from "./effect/service-use.ts"
import * as FSUtil from "./fs-util.ts"
import type { Target } from "./location-mutation.ts"
import * as KeyedMutex from "./util/keyed-mutex.ts"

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
  /** Writes a byte-order mark when the file has one or the new text begins with one. */
  readonly writeTextPreservingBom: (input: Input<string>) => Effect.Effect<Result, Failure>
  /** Writes a new file and never over one that is there. */
  readonly create: (input: Input) => Effect.Effect<Result, Failure | TargetExistsError>
  /** Writes over a file that still holds exactly these bytes. */
  readonly writeIfUnchanged: (
    input: Input & { readonly expected: Uint8Array },
  ) => Effect.Effect<Result, Failure | StaleContentError>
  readonly remove: (input: { readonly target: Target }) => Effect.Effect<Result, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/FileMutation") {}

const mark = "\uFEFF"
const beginsWithMark = (bytes: Uint8Array) => bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf

const toBytes = (content: Content) => (typeof content === "string" ? new TextEncoder().encode(content) : content)

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const locks = KeyedMutex.makeUnsafe()

  /** An operation that tells whether the file existed, run while no other one touches the file. */
  const operation = <I extends { readonly target: Target }, E>(
    name: string,
    run: (path: string, input: I) => Effect.Effect<boolean, E>,
    kind: Result["operation"] = "write",
  ) =>
    Effect.fn(`FileMutation.${name}`)((input: I) => {
      const { canonical, resource } = input.target
      return run(canonical, input).pipe(
        Effect.map((existed): Result => ({ operation: kind, target: canonical, resource, existed })),
        Effect.uninterruptible,
        locks.withLock(canonical),
      )
    })

  return Service.of({
    write: operation("write", (path, { content }) =>
      Effect.tap(fs.exists(path), () => fs.writeWithDirs(path, content)),
    ),
    writeTextPreservingBom: operation("writeTextPreservingBom", (path, { content }) =>
      Effect.gen(function* () {
        const current = yield* FSUtil.unlessMissing(fs.readFile(path))
        const text = content.replace(/^\uFEFF+/, "")
        const marked = text !== content || (current !== undefined && beginsWithMark(current))
        yield* fs.writeWithDirs(path, marked ? mark + text : text)
        return current !== undefined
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
      return write.pipe(
        Effect.catchIf(
          (error) => error._tag === "PlatformError" && FSUtil.hasReason(error, "NotFound"),
          () => Effect.andThen(fs.ensureDir(dirname(path)), write),
        ),
        Effect.as(false),
      )
    }),
    writeIfUnchanged: operation("writeIfUnchanged", (path, { expected, content }) =>
      Effect.gen(function* () {
        const current = yield* fs.readFile(path)
        if (Buffer.compare(current, expected) !== 0) return yield* new StaleContentError({ path })
        yield* fs.writeFile(path, toBytes(content))
        return true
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
