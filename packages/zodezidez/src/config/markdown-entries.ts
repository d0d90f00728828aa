// The markdown files of one kind in a configuration directory, as the raw entries that they stand for.
import { relative } from "node:path"
import * as Glob from "@zodezidez/core/util/glob"
import { configEntryNameFromPath } from "./entry-name.ts"
import * as Markdown from "./markdown.ts"

export interface RawEntry {
  readonly path: string
  readonly name: string
  readonly data: Readonly<Record<string, unknown>>
}

interface Kind {
  readonly pattern: string
  /** Folders whose name is no part of an entry's name. */
  readonly prefixes: ReadonlyArray<string>
  /** The key that takes the text below the settings. */
  readonly body: "prompt" | "template"
}

/** Told the path of each file that is left out. */
export type OnBroken = (path: string) => void

/** Files that cannot be read are left out. */
export const read = async (
  directory: string,
  { pattern, prefixes, body }: Kind,
  onBroken?: OnBroken,
): Promise<Array<RawEntry>> => {
  const paths = await Glob.scan(pattern, { cwd: directory, absolute: true, dot: true, symlink: true })
  const entries = await Promise.all(
    paths.sort().map(async (path) => {
      const document = await Markdown.parse(path).catch(() => void onBroken?.(path))
      if (!document) return []
      const name = configEntryNameFromPath(relative(directory, path), prefixes)
      const data = { name, ...document.data, [body]: document.content.trim() }
      return [{ path, name: String(data.name), data }]
    }),
  )
  return entries.flat()
}
