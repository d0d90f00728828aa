// Selects files by a glob. Given to ripgrep as such, a glob also brings back the ignored folders that it fits, and "*" fits
// them all. So it becomes a type of file, which says nothing about folders.
import * as Glob from "../util/glob.ts"

export interface Selection {
  readonly arguments: ReadonlyArray<string>
  /** Whether a file that ripgrep has found is really selected. */
  readonly has: (path: string) => boolean
}

const everything = () => true

/** Such as ".env*" and "notes.txt", but neither "*.txt" nor "src". */
const aFile = /^(?:\.[^*?[{].*|[^*?[{]+\.[^*?[{]+)$/

/** The part of a glob that is about the name of a file. */
const nameOf = (glob: string) => (/\{[^}]*\//.test(glob) ? "*" : glob.slice(glob.lastIndexOf("/") + 1))

export const select = (pattern = "*"): Selection => {
  // To ripgrep, a folder called "." would have to be there.
  const glob = pattern.replace(/^(?:\.\/)+/, "/")
  const name = nameOf(glob)
  if (glob.startsWith("!") || name === "") return { arguments: [`--glob=${glob}`], has: everything }
  // Who names a file means it, though it is hidden or ignored. A folder of that name stays closed.
  if (aFile.test(name)) return { arguments: [`--glob=${glob}`, `--glob=!**/${name}/**`], has: everything }
  const path = glob.replace(/^(?:\*\*\/)+/, "")
  const place = path.includes("/") ? glob.replace(/^\//, "") : `**/${path}`
  return {
    // A colon would end the name of the type.
    arguments: /^\*+$/.test(name) ? [] : [`--type-add=selected:${name.replaceAll(":", "?")}`, "--type=selected"],
    has: /[/:]/.test(path) ? Glob.matcher(place) : everything,
  }
}
