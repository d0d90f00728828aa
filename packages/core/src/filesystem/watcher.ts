// Publishes the changes of a location's files, and of the branch that is checked out, for as long as the location's
// services live.
import { join } from "node:path"
import type { Event as Change } from "@parcel/watcher"
import * as FileSystemWatcher from "@zodezidez/schema/filesystem-watcher"
import { Cause, Context, Effect, FiberSet, Layer, Schedule } from "effect"
import * as Config from "../config.ts"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Event from "../event.ts"
import { Flag } from "../flag/flag.ts"
import * as FSUtil from "../fs-util.ts"
import * as Git from "../git.ts"
import * as Location from "../location.ts"
import { contains } from "../util/path.ts"
import * as Ignore from "./ignore.ts"
import * as NativeWatcher from "./native-watcher.ts"
import * as Protected from "./protected.ts"

/** Has no operations: it works by being there. */
export class Service extends Context.Service<Service, Readonly<Record<string, never>>>()("@zodezidez/v2/FileWatcher") {}

/** What Git writes anew when anything that its commands show has changed. A switched branch changes `HEAD`. */
const records = ["HEAD", "index", "logs", "refs", "packed-refs", "config"]

const kinds = { create: "add", update: "change", delete: "unlink" } as const

/** A folder becomes a repository when the agent or the user makes one of it, and nobody tells the location. */
const untilRepository = Effect.fnUntraced(function* ({ directory, current }: Location.Interface) {
  const isRepository = Effect.map(current, ({ vcs }) => vcs !== undefined)
  if (yield* isRepository) return true
  yield* NativeWatcher.appearance(directory, ".git")
  // Git fills its folder after it has made it.
  return yield* Effect.repeat(isRepository, { until: Boolean, schedule: Schedule.spaced("500 millis"), times: 20 })
})

const start = Effect.gen(function* () {
  if (yield* Flag.ZODEZIDEZ_EXPERIMENTAL_DISABLE_FILEWATCHER) return
  const here = yield* Location.Service
  const { directory } = here
  const { platform } = process
  const backend = NativeWatcher.backend(platform)
  if (!backend) return yield* Effect.logError("watcher backend not supported", { directory, platform })
  const library = yield* Effect.promise(NativeWatcher.load)
  if (!library || !(yield* untilRepository(here))) return
  yield* Effect.logInfo("watcher backend", { directory, platform, backend })

  const events = yield* Event.Service
  const inBackground = yield* FiberSet.makeRuntime()
  const location = Location.toRef(here)
  const announce = (changes: ReadonlyArray<Change>) => {
    for (const { type, path: file } of changes) {
      inBackground(events.publish(FileSystemWatcher.Event.Updated, { file, event: kinds[type] }, { location }))
    }
  }
  /** What has changed before the watch began was seen by nobody, so clients are told to look at `first`. */
  const watch = (path: string, ignore: ReadonlyArray<string>, first = path) => {
    const listener = { started: () => announce([{ type: "update", path: first }]), changed: announce }
    return NativeWatcher.watch(library, path, listener, { backend, ignore: [...ignore] }).pipe(
      Effect.catch((error) => Effect.logError("failed to subscribe", { directory: path }, Cause.fail(error))),
      Effect.forkScoped,
    )
  }

  const config = yield* Config.Service
  const ignored = Config.all(yield* config.entries(), "watcher").flatMap(({ ignore }) => ignore ?? [])
  const followsFiles = yield* Flag.ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER
  if (followsFiles) {
    const guarded = Protected.paths().filter((path) => path !== directory && contains(directory, path))
    yield* watch(directory, [...Ignore.PATTERNS, ...ignored, ...guarded])
  }

  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const repository = yield* git.repo.discover(directory)
  if (!repository) return
  const { gitDirectory } = repository
  const real = yield* Effect.orElseSucceed(fs.realPath(gitDirectory), () => gitDirectory)
  if ([".git", real, gitDirectory].some((path) => ignored.includes(path))) return
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(real), () => [])
  const followed = followsFiles ? records : ["HEAD"]
  yield* watch(
    real,
    entries.flatMap(({ name }) => (followed.includes(name) ? [] : [name])),
    join(real, "HEAD"),
  )
})

// The start runs in the background: a location is ready before its files are watched.
const make = start.pipe(
  Effect.catchCause((cause) => Effect.logError("failed to init watcher service", cause)),
  Effect.forkScoped,
  Effect.as(Service.of({})),
)

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Location.node, Config.node, Git.node, Event.node],
})
