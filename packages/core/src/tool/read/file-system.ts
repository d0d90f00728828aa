// The file work behind the read tool. All paths are absolute, and were judged by the caller.
import { join, sep } from "node:path"
import { RelativePath } from "@zodezidez/schema/base"
import type { Content, Entry } from "@zodezidez/schema/filesystem"
import { Context, Effect, Layer, type PlatformError } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FSUtil from "../../fs-util.ts"
import { PathKindError } from "./errors.ts"
import { type Failure, readFile } from "./file.ts"
import { bounds, continuedAt, type ListPage, type PageInput, type TextPage } from "./page.ts"

export interface Interface {
  /** Follows links. */
  readonly inspect: (path: string) => Effect.Effect<Entry["type"], PathKindError | PlatformError.PlatformError>
  /** `resource` names the file in errors. Only pictures come in base64. */
  readonly read: (path: string, resource: string, page?: PageInput) => Effect.Effect<Content | TextPage, Failure>
  /** Directories first. Links that lead out of the directory are left out. */
  readonly list: (path: string, page?: PageInput) => Effect.Effect<ListPage, PlatformError.PlatformError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ReadToolFileSystem") {}

/**
 * Sorts by kind first, then by name: "b/" comes before "a.txt", and "a.txt" before "c.txt".
 */
const inListingOrder = (a: Entry, b: Entry) =>
  a.type === b.type ? a.path.localeCompare(b.path) : a.type === "directory" ? -1 : 1

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service

  // `stat` looks at the target of a link, so a link to a folder counts as a directory. Sockets,
  // devices and the like fail with `PathKindError`.
  const kindOf = Effect.fnUntraced(function* (path: string) {
    const { type } = yield* fs.stat(path)
    if (type === "File") return "file" as const
    if (type === "Directory") return "directory" as const
    return yield* new PathKindError({ resource: path, expected: "a file or directory" })
  })

  /** Nothing for an entry that could not be read anyway. */
  const listed = Effect.fnUntraced(
    function* (directory: string, name: string) {
      // Fails for a link whose target is gone; the fallback below turns that into an empty list,
      // so one bad entry does not spoil the listing.
      const real = yield* fs.realPath(join(directory, name))
      // Compares real paths, so `directory` must be a real path itself. A link in /a that points
      // to /etc gives nothing.
      if (!FSUtil.contains(directory, real)) return []
      const type = yield* kindOf(real)
      // Keeps the entry's own name, not its target's, and ends directories with the separator:
      // "src" becomes "src/" on POSIX systems.
      return [{ path: RelativePath.make(type === "directory" ? name + sep : name), type }]
    },
    Effect.orElseSucceed((): Array<Entry> => []),
  )

  return Service.of({
    inspect: Effect.fn("ReadTool.inspect")(kindOf),
    read: Effect.fn("ReadTool.read")((path, resource, page = {}) => readFile(fs, path, resource, page)),
    list: Effect.fn("ReadTool.list")(function* (path, page = {}) {
      // Without this, a directory reached through a link would seem to contain none of its
      // entries, as their real paths lie under the link's target.
      const real = yield* fs.realPath(path)
      const names = yield* fs.readDirectory(real)
      // Entries that gave nothing vanish before paging, so offsets count listed entries only.
      // Every page inspects the whole directory again, because the order depends on each entry's
      // kind.
      const all = (yield* Effect.forEach(names, (name) => listed(real, name), { concurrency: 16 })).flat()
      const { offset, limit } = bounds(page)
      // Offsets start at 1. With five entries, offset 3 and limit 2, `slice(2, 4)` gives the third
      // and fourth.
      const entries = all.toSorted(inListingOrder).slice(offset - 1, offset - 1 + limit)
      // In that example 3 + 2 is 5, not past the five entries, so the next page starts at 5. From
      // there 5 + 2 is 7, and no further page is named.
      return { entries, ...continuedAt(offset + limit <= all.length ? offset + limit : undefined) }
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node] })
