// The tool that finds files by their names.
import { join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import { Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { absolutePath, worktreePath } from "./file/project-path.ts"
import * as Tool from "./tool.ts"

const description = `- Fast file pattern matching for code bases of any size
- Supports glob patterns such as "**/*.js" or "src/**/*.ts"
- Returns the paths of matching files
- Use this tool when you need to find files by name patterns
- For an open-ended search that may take several rounds of globbing and grepping, use the task tool instead
- Send several speculative searches together in one response when they may be useful`

const Parameters = Schema.Struct({
  pattern: Schema.String.annotate({ description: "The glob pattern to match files against" }),
  path: Schema.optional(
    Schema.String.annotate({
      description:
        'The directory to search in. If not specified, the current working directory is used. IMPORTANT: Omit this field to use the default directory. DO NOT enter "undefined" or "null" in its place. Must be a valid directory path if provided.',
    }),
  ),
})

/**
 * One figure serves three ends: it caps what ripgrep returns, it decides whether the list counts
 * as cut, and it stands in the note to the model. A change here therefore keeps them in step.
 */
const limit = 100
const truncationNote = `(Results are truncated: showing first ${limit} results. Consider using a more specific path or pattern.)`

export const GlobTool = Tool.define(
  "glob",
  Effect.gen(function* () {
    const fs = yield* FSUtil.Service
    const ripgrep = yield* Ripgrep.Service

    const execute = Effect.fn("GlobTool.execute")(function* (
      { pattern, path }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // The question comes before the path is resolved or looked at, so a refusal ends the call
      // before the file system is touched.
      yield* context.ask({ permission: "glob", patterns: [pattern], always: ["*"], metadata: { pattern, path } })
      const instance = yield* InstanceState.context
      // A missing path becomes ".", so it is resolved by the same function as a given one.
      const directory = absolutePath(instance, path ?? ".")
      // A file is turned down here with a message that the model can act on, before ripgrep would
      // be started with it as its working directory.
      if (yield* fs.isFile(directory)) {
        return yield* Tool.fail(`glob path must be a directory: ${directory}`)
      }
      yield* assertExternalDirectory(context, directory, { kind: "directory", reads: true })

      // The search runs inside the directory, and its entries are joined to that directory again
      // below. The abort signal of the call goes along, so that stopping the call can reach the
      // search.
      const entries = yield* ripgrep.glob({ cwd: directory, pattern, limit, signal: context.abort })
      const files = entries.map((entry) => join(directory, entry.path))
      // A full list is taken as a cut one: 100 files set the flag, 99 don't.
      const truncated = files.length === limit
      // The empty string before the note puts a blank line between the last path and the note. The
      // title is the directory, not the pattern.
      return {
        title: worktreePath(instance, directory),
        output:
          files.length === 0 ? "No files found" : [...files, ...(truncated ? ["", truncationNote] : [])].join("\n"),
        metadata: { count: files.length, truncated },
      }
    })

    return { description, parameters: Parameters, execute }
  }),
)
