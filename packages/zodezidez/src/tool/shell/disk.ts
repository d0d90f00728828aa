// What the disk says of the paths that one line may mean. A line comes to the same folders again and again, and each look
// takes its time.
import { access, constants, lstat, stat } from "node:fs/promises"
import { basename, dirname, join, posix } from "node:path"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { realOrGiven } from "@zodezidez/core/util/real-path"

export interface Found {
  /** Where the path leads, links resolved. */
  readonly real: string
  readonly type: "folder" | "missing" | "other"
  /** Whether it is a folder that the shell may change into. */
  readonly isOpen: boolean
}

export class Disk {
  readonly #seen = new Map<string, Promise<Found>>()

  find(path: string): Promise<Found> {
    const found = this.#seen.get(path) ?? this.#look(path)
    this.#seen.set(path, found)
    return found
  }

  async #look(path: string): Promise<Found> {
    const parent = dirname(path)
    if (parent !== path) {
      const above = await this.find(parent)
      // Below a folder that isn't there, nothing is.
      const isMissing = above.type === "missing" || (await this.#isMissing(path))
      if (isMissing) return { real: join(above.real, basename(path)), type: "missing", isOpen: false }
    }
    const real = await realOrGiven(path)
    const isFolder = await stat(real).then(
      (info) => info.isDirectory(),
      () => false,
    )
    if (!isFolder) return { real, type: "other", isOpen: false }
    const isOpen = await access(real, constants.X_OK).then(
      () => true,
      () => false,
    )
    return { real, type: "folder", isOpen }
  }

  /** What can't be looked at is not known to be missing. */
  #isMissing(path: string) {
    return unlessMissing(lstat(path)).then(
      (info) => info === undefined,
      () => false,
    )
  }

  /** Goes a path as the system does: ".." leaves the folder that a link has led to. */
  async follow(path: string, base: string) {
    let at = path.startsWith("/") ? "/" : base
    for (const name of path.split("/")) at = name === ".." ? dirname((await this.find(at)).real) : posix.join(at, name)
    return at
  }
}
