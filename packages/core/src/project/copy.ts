// Makes and removes copies of a project's directory, and keeps the project's list of directories in step with the copies
// that are on disk.
import { join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Copy, CreateInput, RefreshInput, RefreshResult, RemoveInput } from "@zodezidez/schema/project-copy"
import { Event as DirectoriesEvent } from "@zodezidez/schema/project-directories"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { Context, Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Event from "../event.ts"
import * as FSUtil from "../fs-util.ts"
import * as Git from "../git.ts"
import * as Location from "../location.ts"
import * as Slug from "../util/slug.ts"
import {
  DestinationExistsError,
  DirectoryUnavailableError,
  DuplicateStrategyError,
  InvalidDirectoryError,
  SourceDirectoryNotFoundError,
  StrategyUnavailableError,
} from "./copy-errors.ts"
import { type Canonical, makeGitWorktreeStrategy, type Strategy, type StrategyError } from "./copy-strategies.ts"
import * as ProjectDirectories from "./directories.ts"

export * from "@zodezidez/schema/project-copy"
export * from "./copy-errors.ts"
export type { ListEntry, Strategy } from "./copy-strategies.ts"

export interface Interface {
  readonly register: (strategy: Strategy) => Effect.Effect<void, DuplicateStrategyError>
  /** The source must be one of the project's known directories. A name that is taken gets a number. */
  readonly create: (
    input: CreateInput,
  ) => Effect.Effect<
    Copy,
    StrategyError | StrategyUnavailableError | SourceDirectoryNotFoundError | DestinationExistsError
  >
  /** Only what is recorded as a copy. */
  readonly remove: (
    input: RemoveInput,
  ) => Effect.Effect<void, StrategyError | StrategyUnavailableError | InvalidDirectoryError>
  /** Records the copies that others have made, and forgets the directories that are gone. */
  readonly refresh: (input: RefreshInput) => Effect.Effect<RefreshResult, Git.WorktreeError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ProjectCopy") {}

/**
 * Counts the bare name too, so the highest number added is 10.
 */
const MAX_NAME_ATTEMPTS = 10
const atOnce = { concurrency: "unbounded" } as const

/**
 * The strategies live in memory, while the database keeps only their ids. A copy whose strategy is
 * not registered here can therefore be listed but not removed.
 */
const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const directories = yield* ProjectDirectories.Service
  const events = yield* Event.Service
  const fs = yield* FSUtil.Service
  const location = Location.toRef(yield* Location.Service)

  // Directories are looked up by path, so both callers and strategies pass through here to arrive
  // at one spelling. The check comes first because only an existing directory has a real path.
  const canonical: Canonical = Effect.fnUntraced(function* (directory) {
    if (!(yield* fs.isDir(directory))) return yield* new DirectoryUnavailableError({ directory })
    return AbsolutePath.make(FSUtil.resolve(directory))
  })

  const builtIn = makeGitWorktreeStrategy(yield* Git.Service, canonical)
  const strategies = new Map<string, Strategy>([[builtIn.id, builtIn]])

  const strategyOf = Effect.fnUntraced(function* (strategy: string) {
    return strategies.get(strategy) ?? (yield* new StrategyUnavailableError({ strategy }))
  })

  const announce = (projectID: ProjectID) => events.publish(DirectoriesEvent.Updated, { projectID }, { location })

  // Tries `fix`, then `fix-2` and so on, and fails with the tenth place if that is taken as well.
  const freePlace = Effect.fnUntraced(function* (parent: AbsolutePath, name: string) {
    for (let attempt = 1; ; attempt++) {
      const directory = AbsolutePath.make(join(parent, attempt === 1 ? name : `${name}-${attempt}`))
      if (!(yield* fs.existsSafe(directory))) return directory
      if (attempt === MAX_NAME_ATTEMPTS) return yield* new DestinationExistsError({ directory })
    }
  })

  /** What the strategies know of a directory, each entry with the strategy that made it. */
  const discover = Effect.fnUntraced(function* (source: AbsolutePath) {
    const found: Array<readonly [AbsolutePath, string | undefined]> = []
    for (const { id, list } of strategies.values()) {
      // A source may mean nothing to a strategy, as a plain folder does to Git; that counts as no
      // entries. Other errors of Git pass through and end the refresh before anything is written.
      const entries = yield* Effect.catchTag(list(source), "ProjectCopy.DirectoryUnavailableError", () =>
        Effect.succeed([]),
      )
      // A root is recorded without a strategy, which is what later keeps `remove` away from it.
      for (const { directory, type } of entries) found.push([directory, type === "copy" ? id : undefined])
    }
    return found
  })

  return Service.of({
    register: Effect.fn("ProjectCopy.register")(function* (strategy) {
      if (strategies.has(strategy.id)) return yield* new DuplicateStrategyError({ strategy: strategy.id })
      strategies.set(strategy.id, strategy)
    }),

    create: Effect.fn("ProjectCopy.create")(function* ({ projectID, directory: parent, name, ...input }) {
      const strategy = yield* strategyOf(input.strategy)
      const sourceDirectory = yield* canonical(input.sourceDirectory)
      if (!(yield* directories.contains({ projectID, directory: sourceDirectory }))) {
        return yield* new SourceDirectoryNotFoundError({ directory: sourceDirectory })
      }
      // Not being able to make the parent is not among the declared errors, so it becomes a
      // defect.
      yield* Effect.orDie(fs.makeDirectory(parent, { recursive: true }))
      // An empty name gets a generated one too, hence `||` and not `??`.
      const directory = yield* freePlace(parent, name || Slug.create())
      const copy = yield* strategy.create({ directory, sourceDirectory })
      // Records the path that the strategy returned, not the one asked for: behind a symbolic link
      // the two differ, and later lookups use the real one.
      const row = { projectID, directory: copy.directory, strategy: strategy.id }
      if (yield* directories.create({ ...row, behavior: "replace" })) yield* announce(projectID)
      return copy
    }),

    remove: Effect.fn("ProjectCopy.remove")(function* ({ projectID, force, ...input }) {
      // A copy whose folder is already gone fails here; `refresh` is what forgets it.
      const directory = yield* canonical(input.directory)
      const row = yield* directories.get({ projectID, directory })
      // An unknown directory and an original are refused alike, whatever `force` says.
      if (!row?.strategy) return yield* new InvalidDirectoryError({ directory })
      // The disk comes before the record. If Git refuses because of uncommitted changes, the copy
      // stays recorded and can be removed later by force.
      yield* (yield* strategyOf(row.strategy)).remove({ directory, force })
      if (yield* directories.remove({ projectID, directory })) yield* announce(projectID)
    }),

    refresh: Effect.fn("ProjectCopy.refresh")(function* ({ projectID }) {
      const rows = yield* directories.list(projectID)
      // The results keep the order of the rows even though the checks run at once, so the index
      // ties them together below.
      const exists = yield* Effect.forEach(rows, ({ directory }) => fs.isDir(directory), atOnce)
      // Only originals that exist are asked, since the listing of an original includes its copies.
      const sources = rows.filter(({ strategy }, index) => exists[index] && !strategy)
      const gone = rows.filter((_, index) => !exists[index]).map(({ directory }) => directory)
      // Two originals can report the same directory. The map leaves one entry for each, the last
      // one found.
      const found = new Map((yield* Effect.forEach(sources, ({ directory }) => discover(directory), atOnce)).flat())

      // Nothing is written yet; this only describes the writes. Each filter performs its write and
      // keeps the directories for which the write reported a change, so a second refresh returns
      // two empty lists.
      const write = Effect.all({
        updated: Effect.filter(found.keys(), (directory) =>
          directories.create({ projectID, directory, strategy: found.get(directory), behavior: "replace" }),
        ),
        removed: Effect.filter(gone, (directory) => directories.remove({ projectID, directory })),
      })
      // The disk and Git were read before this point, so the transaction covers the writes alone.
      // `immediate` takes the write lock at the start instead of at the first write.
      const result = yield* Effect.orDie(db.transaction(() => write, { behavior: "immediate" }))
      // One event, however many directories changed, and only after the transaction, so that
      // listeners read the finished list.
      if (result.updated.length > 0 || result.removed.length > 0) yield* announce(projectID)
      return result
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Database.node, Event.node, FSUtil.node, Git.node, Location.node, ProjectDirectories.node],
})

/**
 * Catching the whole cause includes defects such as a failed transaction, so a refresh that goes
 * wrong leaves a warning in the log and the location keeps working.
 */
const refreshAfterBoot = Effect.gen(function* () {
  const copies = yield* Service
  const projectID = (yield* Location.Service).project.id
  yield* Effect.logInfo("project copy refresh started", { projectID })
  const result = yield* copies.refresh({ projectID })
  yield* Effect.logInfo("project copy refresh done", { projectID, ...result })
}).pipe(Effect.catchCause((cause) => Effect.logWarning("project copy refresh failed", { cause })))

/** Refreshes the location's project in the background whenever its services are built. */
export const refreshNode = makeLocationNode({
  name: "project-copy-refresh",
  layer: Layer.effectDiscard(Effect.forkScoped(refreshAfterBoot)),
  deps: [node, Location.node],
})
