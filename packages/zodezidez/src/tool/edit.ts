// The tool that replaces a piece of a file, or creates a file. The file keeps its line breaks and its byte-order mark.

import * as Bom from "@zodezidez/core/util/bom"
import { fileDiff } from "@zodezidez/core/util/file-diff"
import { Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as FileChange from "./file/change.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { withFileLocks } from "./file/lock.ts"
import { absolutePath, worktreePath } from "./file/project-path.ts"
import { EMPTY, IDENTICAL, replace } from "./file/replace.ts"
import * as Tool from "./tool.ts"

const description = `Performs exact string replacements in files.

Usage:
- You must use the read tool at least once in the conversation before you edit a file. This tool errors otherwise.
- When you take text from the read tool's output, keep the indentation exactly as it is after the line number prefix. The prefix is the line number, a colon and a space (for example \`1: \`); everything after it is the file's own text. Never put any part of the prefix into oldString or newString.
- Prefer editing existing files. NEVER write new files unless they are required.
- Use emojis only if the user asks for them.
- The edit fails if oldString is not found in the file.
- The edit fails if oldString is found several times in the file. Then give a larger oldString with more surrounding lines to make it unique, or use replaceAll to change every occurrence.
- Use replaceAll to rename something across the whole file, for example a variable.`

/**
 * An empty `oldString` is valid here and asks for a new file; `plan` decides whether that is
 * possible.
 */
const Parameters = Schema.Struct({
  filePath: Schema.String.annotate({ description: "The absolute path to the file to modify" }),
  oldString: Schema.String.annotate({ description: "The text to replace" }),
  newString: Schema.String.annotate({
    description: "The text to replace it with (must be different from oldString)",
  }),
  replaceAll: Schema.optional(
    Schema.Boolean.annotate({ description: "Replace all occurrences of oldString (default false)" }),
  ),
})
type Parameters = typeof Parameters.Type

/** The file before and after the replacement. Throws when there is nothing to replace. */
export const edited = (source: Bom.Marked, { oldString, newString, replaceAll }: Omit<Parameters, "filePath">) => {
  // The mark is kept apart from the text, so an `oldString` from the start of the file matches
  // without it.
  const { text } = source
  // A `newString` that lands at the very start may bring a mark of its own. Splitting again keeps
  // it from staying in the text, where it would be written a second time.
  const result = Bom.split(replace(text, oldString, newString, replaceAll))
  // An edit can add a mark but not remove one: it stays if the file had it.
  return { bom: source.bom || result.bom, text: result.text }
}

/**
 * Works out both texts without writing anything, so that whatever is refused here never reaches
 * the user as a question.
 */
const plan = Effect.fnUntraced(function* (path: string, snapshot: FileChange.Snapshot, args: Parameters) {
  if (args.oldString === "") {
    // An existing file of zero bytes is refused too, since its snapshot is an empty array and not
    // undefined.
    if (snapshot) return yield* Tool.fail(EMPTY)
    return { before: { bom: false, text: "" }, after: Bom.split(args.newString) }
  }
  if (!snapshot) return yield* Tool.fail(`File ${path} not found`)
  // `readText` throws for another encoding, `edited` when the replacement isn't possible. Both
  // become ordinary failures of the tool.
  return yield* Effect.try({
    try: () => {
      const before = FileChange.readText(path, snapshot)
      return { before, after: edited(before, args) }
    },
    catch: (error) => error as Error,
  })
})

export const EditTool = Tool.define(
  "edit",
  Effect.gen(function* () {
    const files = yield* FileChange.make

    // Expects the caller to hold the file's lock. Permission for a place outside the project comes
    // before the first read, and the snapshot before the question to the user, as `apply` compares
    // the file with it just before writing.
    const change = Effect.fnUntraced(function* (path: string, args: Parameters, context: Tool.ToolContext) {
      yield* assertExternalDirectory(context, path)
      const snapshot = yield* files.read(path)
      // Has to be taken before `apply`, since writing sets a new time. It is undefined for a file
      // that doesn't exist yet.
      const foundAt = yield* FileChange.changedAt(path)
      const { before, after } = yield* plan(path, snapshot, args)
      const diff = FileChange.readableDiff(path, before.text, after.text)
      // What comes back is the text after formatting. If it differs from `after`, the diff that
      // the user agreed to no longer describes the file and is made anew below.
      const text = yield* files.apply(context, { path, snapshot, after, diff })
      return {
        diff: text === after.text ? diff : FileChange.readableDiff(path, before.text, text),
        // The user may take the change back with this patch, so it is about the file as it really is.
        filediff: {
          file: path,
          foundAt,
          ...fileDiff(path, Bom.join(before.text, before.bom), Bom.join(text, after.bom)),
        },
      }
    })

    const execute = Effect.fn("EditTool.execute")(function* (args: Parameters, context: Tool.ToolContext) {
      if (args.filePath === "") return yield* Tool.fail("filePath is required")
      // Two empty strings end here as well, so the tool doesn't create empty files.
      if (args.oldString === args.newString) return yield* Tool.fail(IDENTICAL)
      const instance = yield* InstanceState.context
      const path = absolutePath(instance, args.filePath)
      // The lock is held while the user thinks, so another edit of this file waits and then starts
      // from the finished result. It is released before the language servers are asked.
      const changes = yield* withFileLocks(context, [path], change(path, args, context))
      // Shows the change without waiting for the language servers.
      yield* context.metadata({ metadata: { ...changes, diagnostics: {} } })

      const diagnostics = yield* files.diagnose(path)
      const errors = FileChange.errorsOf(diagnostics, path)
      // Without errors `errors` is an empty string, which `&&` hands on, so nothing is added to
      // the first sentence.
      return {
        title: worktreePath(instance, path),
        output: `Edit applied successfully.${errors && `\n\nLSP errors detected in this file, please fix:\n${errors}`}`,
        metadata: { diagnostics, ...changes },
      }
    })

    return { description, parameters: Parameters, changesFiles: true, execute }
  }),
)
