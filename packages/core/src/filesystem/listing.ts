// The files and directories that can be found by name, as one run of a listing saw them.
import { sep } from "node:path"

/** The directories that hold the files, at any depth, each ending in the separator. */
export const directoriesOf = (files: ReadonlyArray<string>, separator = sep) => {
  const found = new Set<string>()
  for (const file of files) {
    const end = file.lastIndexOf("/")
    if (end === -1 || found.has(file.slice(0, end))) continue
    for (let at = file.indexOf("/"); at !== -1; at = file.indexOf("/", at + 1)) found.add(file.slice(0, at))
  }
  return Array.from(found, (directory) => directory + separator)
}

export class Listing {
  /** Relative, with forward slashes. Grows while the listing runs. */
  readonly files: Array<string> = []
  private known: { readonly files: number; readonly directories: ReadonlyArray<string> } = { files: 0, directories: [] }

  get directories() {
    const { files } = this
    if (this.known.files !== files.length) this.known = { files: files.length, directories: directoriesOf(files) }
    return this.known.directories
  }
}
