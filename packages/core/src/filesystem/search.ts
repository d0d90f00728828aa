// Finds files of a location: by a few characters of their name, by a glob, by what they contain.
import { basename, dirname, join, relative, sep } from "node:path"
import { RelativePath } from "@zodezidez/schema/base"
import type { Entry, FindInput, GlobInput, GrepInput, Match } from "@zodezidez/schema/filesystem"
import { Clock, Context, Effect, Layer, type Scope } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as FSUtil from "../fs-util.ts"
import * as Location from "../location.ts"
import * as Ripgrep from "../ripgrep.ts"
import { rank } from "../util/fuzzy.ts"
import * as Confine from "./confine.ts"
import { Listing } from "./listing.ts"

/** Every failure is a defect. */
export interface Interface {
  /** The best match first. */
  readonly find: (input: FindInput) => Effect.Effect<ReadonlyArray<Entry>>
  readonly glob: (input: GlobInput) => Effect.Effect<ReadonlyArray<Entry>>
  readonly grep: (input: GrepInput) => Effect.Effect<ReadonlyArray<Match>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/FileSystem/Search") {}

const everything = Number.MAX_SAFE_INTEGER

/** Outside version control a directory may be as large as a disk. */
const maximumFiles = 100_000

/** How old the list of files may get before a query renews it, in milliseconds. */
const maximumAge = 3000

const defaultLimit = 50

/**
 * The location's list of files. The first one is there at once and fills up; each later one takes its place when it
 * is complete.
 */
const makeList = Effect.gen(function* () {
  const ripgrep = yield* Ripgrep.Service
  const { directory, vcs } = yield* Location.Service
  const scope: Scope.Scope = yield* Effect.scope
  let current = new Listing()
  let isRunning = false
  let finished = 0

  const fill = ({ files }: Listing) =>
    ripgrep.find({
      cwd: directory,
      pattern: "*",
      limit: vcs ? everything : maximumFiles,
      onEntry: ({ path }) => Effect.sync(() => files.push(path)),
    })

  const run = (listing: Listing) => {
    isRunning = true
    return fill(listing).pipe(
      Effect.andThen(
        Effect.sync(() => {
          current = listing
        }),
      ),
      Effect.catchCause((cause) => Effect.logWarning("failed to list files", { directory }, cause)),
      Effect.ensuring(
        Effect.map(Clock.currentTimeMillis, (now) => {
          isRunning = false
          finished = now
        }),
      ),
      Effect.forkIn(scope),
    )
  }

  yield* run(current)

  return Effect.gen(function* () {
    const now = yield* Clock.currentTimeMillis
    if (!isRunning && now - finished > maximumAge) yield* run(new Listing())
    return current
  })
})

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const ripgrep = yield* Ripgrep.Service
  const { directory } = yield* Location.Service
  const confine = yield* Confine.make
  const list = yield* makeList

  /** Where to search for a path, and how the results are named seen from the location. */
  const place = Effect.fnUntraced(function* (input: RelativePath | undefined) {
    const { path, real } = yield* confine(input)
    const isDirectory = (yield* fs.stat(real)).type === "Directory"
    const cwd = isDirectory ? path : dirname(path)
    const prefix = relative(directory, cwd)
    const rename = (entry: Entry): Entry => ({ ...entry, path: RelativePath.make(join(prefix, entry.path)) })
    return { cwd, file: isDirectory ? undefined : basename(path), rename }
  })

  return Service.of({
    find: Effect.fn("FileSystemSearch.find")(function* ({ query, type, limit = defaultLimit }) {
      const { files, directories } = yield* list
      const candidates = type === "file" ? files : type === "directory" ? directories : [...files, ...directories]
      return rank(query.replaceAll(sep, "/"), candidates, limit).map((path) => ({
        path: RelativePath.make(path),
        type: path.endsWith(sep) ? "directory" : "file",
      }))
    }),
    glob: Effect.fn("FileSystemSearch.glob")(function* ({ path, pattern, limit = everything }) {
      const { cwd, rename } = yield* place(path)
      return (yield* ripgrep.glob({ cwd, pattern, limit })).map(rename)
    }, Effect.orDie),
    grep: Effect.fn("FileSystemSearch.grep")(function* ({ path, pattern, include, limit = everything }) {
      const { cwd, file, rename } = yield* place(path)
      const matches = yield* ripgrep.grep({ cwd, pattern, include, file, limit })
      return matches.map((match) => ({ ...match, entry: rename(match.entry) }))
    }, Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node, Location.node, Ripgrep.node] })
