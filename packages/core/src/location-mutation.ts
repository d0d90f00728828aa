// Says where a path that a tool is about to touch really is, and which permission it takes to go there.
import { isAbsolute, join, relative, resolve } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import * as Location from "./location.ts"
import { ancestors, contains } from "./util/path.ts"
import { realTarget } from "./util/real-path.ts"

export type Kind = "file" | "directory"

export interface ResolveInput {
  /** Relative to the location's directory, or absolute. */
  readonly path: string
  /** What the caller means to touch; the answer is the same for both. */
  readonly kind?: Kind | undefined
}

/** The permission to leave the location, for everything in one directory. */
export interface ExternalDirectory {
  readonly action: "external_directory"
  readonly directory: string
  readonly resource: string
  readonly save: string
}

/** A place that was judged: the tools may work there once its permissions are granted. */
export interface Target {
  /** The absolute path with all links resolved, also of a file that does not exist yet. */
  readonly canonical: string
  /** Names the path in permissions and in what tools print: relative to the location where it lies inside. */
  readonly resource: string
}

export interface Resolution extends Target {
  /** Must be granted first. Present for paths outside the location only. */
  readonly externalDirectory?: ExternalDirectory
}

export class PathError extends Schema.TaggedError<PathError>()("LocationMutation.PathError", {
  path: Schema.String,
  reason: Schema.Literals(["relative_escape", "location_escape", "non_directory_ancestor"]),
}) {
  override get message() {
    const reasons = {
      relative_escape: "Path leaves the location",
      location_escape: "Path leads out of the location through a link",
      non_directory_ancestor: "Path has no directory to be in",
    }
    return `${reasons[this.reason]}: ${this.path}`
  }
}

export type Failure = PathError | PlatformError.PlatformError | FSUtil.FileSystemError

export interface Interface {
  readonly resolve: (input: ResolveInput) => Effect.Effect<Resolution, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/LocationMutation") {}

/** The part of a permission request that says what is asked for. */
export const externalDirectoryPermission = ({ action, resource, save }: ExternalDirectory) => ({
  action,
  resources: [resource],
  save: [save],
})

const slashed = (path: string) => path.replaceAll("\\", "/")

export const externalDirectory = (directory: string): ExternalDirectory => {
  const everything = slashed(join(directory, "*"))
  return { action: "external_directory", directory, resource: everything, save: everything }
}

const isWithoutPlace = (error: unknown) => ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const { directory } = yield* Location.Service
  const root = yield* Effect.orDie(fs.realPath(directory))

  const canonicalPath = (path: string) =>
    Effect.tryPromise({
      try: () => realTarget(path),
      catch: (cause) =>
        isWithoutPlace(cause)
          ? new PathError({ path, reason: "non_directory_ancestor" })
          : new FSUtil.FileSystemError({ method: "realPath", cause }),
    })

  /** The directory that a canonical path names or, failing that, the nearest one above it. */
  const directoryOf = Effect.fnUntraced(function* (canonical: string, path: string) {
    for (const folder of ancestors(canonical)) {
      const type = (yield* FSUtil.unlessMissing(fs.stat(folder)))?.type
      if (type === "Directory") return folder
      if (type !== undefined && folder !== canonical) break
    }
    return yield* new PathError({ path, reason: "non_directory_ancestor" })
  })

  return Service.of({
    resolve: Effect.fn("LocationMutation.resolve")(function* ({ path }) {
      const absolute = resolve(directory, path)
      const isInside = contains(directory, absolute)
      if (!isInside && !isAbsolute(path)) return yield* new PathError({ path, reason: "relative_escape" })

      const canonical = yield* canonicalPath(absolute)
      const nearest = yield* directoryOf(canonical, absolute)
      if (isInside) {
        if (!contains(root, canonical)) return yield* new PathError({ path, reason: "location_escape" })
        return { canonical, resource: slashed(relative(root, canonical)) || "." }
      }
      return { canonical, resource: slashed(canonical), externalDirectory: externalDirectory(nearest) }
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node, Location.node] })
