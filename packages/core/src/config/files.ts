// The files in the folders of a configuration directory. A folder or a file that can't be read counts as not there.
import { relative, sep } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import * as Markdown from "./markdown.ts"

/** Absolute paths, in the order of their characters. */
export const findFiles = (fs: FSUtil.Interface, cwd: string, pattern: string) =>
  fs.glob(pattern, { cwd, absolute: true, dot: true, symlink: true }).pipe(
    Effect.map((paths) => paths.sort()),
    Effect.orElseSucceed((): Array<string> => []),
  )

export interface MarkdownFile {
  readonly path: string
  readonly text: string
  /** Absent when the settings at its head are not valid. */
  readonly document: Markdown.Document | undefined
}

export const readMarkdownFiles = Effect.fnUntraced(function* (
  fs: FSUtil.Interface,
  directory: string,
  pattern: string,
) {
  const read = (path: string) =>
    fs.readFileString(path).pipe(
      Effect.map((text): Array<MarkdownFile> => [{ path, text, document: Markdown.parseOption(text) }]),
      Effect.orElseSucceed(() => []),
    )
  return (yield* Effect.forEach(yield* findFiles(fs, directory, pattern), read, { concurrency: 16 })).flat()
})

/** "agents/review/strict.md" is "review/strict". */
export const entryName = (directory: string, path: string) =>
  relative(directory, path).split(sep).slice(1).join("/").slice(0, -".md".length)

/** With the path only: what a file holds may be secret. */
export const warnSkipped = (path: string, reason: string) =>
  Effect.logWarning("skipped configuration file", { path, reason })
