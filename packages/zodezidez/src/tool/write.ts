// The tool that writes a whole file, new or over an old one.

import * as Bom from "@zodezidez/core/util/bom"
import { fileDiff, trimDiff } from "@zodezidez/core/util/file-diff"
import { normalizePath } from "@zodezidez/core/util/path"
import { Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as FileChange from "./file/change.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { withFileLocks } from "./file/lock.ts"
import { absolutePath, worktreePath } from "./file/project-path.ts"
import * as Tool from "./tool.ts"

const description = `Writes a file to the local file system.

Usage:
- This tool overwrites the file at the given path if there is one.
- If the file exists, you MUST read it with the read tool first. This tool fails otherwise.
- Prefer editing existing files. NEVER write new files unless they are required.
- NEVER create documentation files (*.md) or README files unless the user asks for them.
- Use emojis only if the user asks for them.`

const Parameters = Schema.Struct({
  content: Schema.String.annotate({ description: "The content to write to the file" }),
  filePath: Schema.String.annotate({
    description: "The absolute path to the file to write (must be absolute, not relative)",
  }),
})

/** How many other files may have their errors reported. */
export const MAX_PROJECT_DIAGNOSTICS_FILES = 5

/** The errors in the written file, and in some of those that it may have broken. */
export const errorReport = (path: string, diagnostics: FileChange.Diagnostics) => {
  const written = normalizePath(path)
  let others = 0
  let report = ""
  for (const file of Object.keys(diagnostics)) {
    const isWritten = file === written
    if (!isWritten && others === MAX_PROJECT_DIAGNOSTICS_FILES) continue
    const errors = FileChange.errorsOf(diagnostics, isWritten ? path : file)
    if (!errors) continue
    if (!isWritten) others++
    const place = isWritten ? "this file, please fix" : "other files"
    report += `\n\nLSP errors detected in ${place}:\n${errors}`
  }
  return report
}

export const WriteTool = Tool.define(
  "write",
  Effect.gen(function* () {
    const files = yield* FileChange.make

    /** Whether the file was there before. */
    const change = Effect.fnUntraced(function* (path: string, content: string, context: Tool.ToolContext) {
      yield* assertExternalDirectory(context, path)
      const snapshot = yield* files.read(path)
      const before = Bom.decode(snapshot ?? new Uint8Array())
      const given = Bom.split(content)
      const diff = trimDiff(fileDiff(path, before.text, given.text).patch)
      const after = { bom: before.bom || given.bom, text: given.text }
      yield* files.apply(context, { path, snapshot, after, diff })
      return snapshot !== undefined
    })

    const execute = Effect.fn("WriteTool.execute")(function* (
      { content, filePath }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      const instance = yield* InstanceState.context
      const path = absolutePath(instance, filePath)
      const exists = yield* withFileLocks(context, [path], change(path, content, context))
      const diagnostics = yield* files.diagnose(path)
      return {
        title: worktreePath(instance, path),
        output: `Wrote file successfully.${errorReport(path, diagnostics)}`,
        metadata: { diagnostics, filepath: path, exists },
      }
    })

    return { description, parameters: Parameters, changesFiles: true, execute }
  }),
)
