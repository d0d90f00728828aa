// Reads the files and directories of a location for clients, and nothing outside it.
import { join, relative, sep } from "node:path"
import { optional, RelativePath } from "@zodezidez/schema/base"
import type { Entry } from "@zodezidez/schema/filesystem"
import { Context, Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Confine from "./filesystem/confine.ts"
import * as FileSystemSearch from "./filesystem/search.ts"
import * as FSUtil from "./fs-util.ts"
import * as Location from "./location.ts"

export * from "@zodezidez/schema/filesystem"

export const ReadInput = Schema.Struct({ path: RelativePath })
export type ReadInput = typeof ReadInput.Type

/** Without a path, the location's own directory is listed. */
export const ListInput = Schema.Struct({ path: optional(RelativePath) })
export type ListInput = typeof ListInput.Type

/** Every failure is a defect. */
export interface Interface extends FileSystemSearch.Interface {
  /**
   * `mime` follows the name of the real file, so a link takes the type of its target.
   */
  readonly read: (input: ReadInput) => Effect.Effect<{ readonly content: Uint8Array; readonly mime: string }>
  /** Directories first. Links are left out. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Entry>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/FileSystem") {}

/**
 * `read` and `list` first send their path through `confine` and then touch only the `real` path it
 * returns. Opening the path as it was asked for would follow its links anew, after the check.
 */
const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const search = yield* FileSystemSearch.Service
  const { directory } = yield* Location.Service
  const confine = yield* Confine.make

  return Service.of({
    ...search,
    read: Effect.fn("FileSystem.read")(function* ({ path }) {
      const { real } = yield* confine(path)
      // Asked before reading, so that a directory or a pipe is refused with a clear message.
      // `Effect.orDie` below turns the file system's own errors into defects as well.
      if ((yield* fs.stat(real)).type !== "File") return yield* Effect.die(new Error("Path is not a file"))
      return { content: yield* fs.readFile(real), mime: FSUtil.mimeType(real) }
    }, Effect.orDie),
    list: Effect.fn("FileSystem.list")(function* (input = {}) {
      const { path, real } = yield* confine(input.path)
      if ((yield* fs.stat(real)).type !== "Directory") return yield* Effect.die(new Error("Path is not a directory"))
      const entries = yield* fs.readDirectoryEntries(real)
      // Entries are named by the path asked for and read from the real one. With a link "inside"
      // to "src", `parent` is "inside" and the folder "deep" becomes "inside/deep/". For the
      // location itself `parent` is empty, and `join` leaves the bare name.
      const parent = relative(directory, path)
      // A link's type is neither of the two picked below, which is what leaves it out. Sorting is
      // by path within each kind.
      const pick = (type: Entry["type"], ending: string) =>
        entries
          .filter((entry) => entry.type === type)
          .map(({ name }): Entry => ({ path: RelativePath.make(join(parent, name) + ending), type }))
          .sort((a, b) => a.path.localeCompare(b.path))
      return [...pick("directory", sep), ...pick("file", "")]
    }, Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, FileSystemSearch.node, Location.node],
})
