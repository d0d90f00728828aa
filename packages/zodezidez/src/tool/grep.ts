// The tool that finds lines by a regular expression.
import { basename, dirname, join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import type { Match } from "@zodezidez/schema/filesystem"
import { Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { absolutePath, rulePaths } from "./file/project-path.ts"
import * as Tool from "./tool.ts"

const description = `- Fast content search for code bases of any size
- Searches the contents of files with regular expressions
- Supports full regular expression syntax (for example "log.*Error" or "function\\s+\\w+")
- Filters files by pattern with the include parameter (for example "*.js" or "*.{ts,tsx}")
- Returns file paths and line numbers with the matching lines
- Use this tool when you need to find files that contain given patterns
- If you need to identify or count the matches within files, use the shell tool with \`rg\` (ripgrep) directly. Do NOT use \`grep\`.
- For an open-ended search that may take several rounds of globbing and grepping, use the task tool instead`

const Parameters = Schema.Struct({
  pattern: Schema.String.annotate({ description: "The regex pattern to search for in file contents" }),
  path: Schema.optional(
    Schema.String.annotate({
      description: "The directory to search in. Defaults to the current working directory.",
    }),
  ),
  include: Schema.optional(
    Schema.String.annotate({ description: 'File pattern to include in the search (e.g. "*.js", "*.{ts,tsx}")' }),
  ),
})

/**
 * The cap given to ripgrep and the count by which `format` tells a cut result. Both must stay the
 * same number.
 */
const limit = 100

/** The lines below their files. Their own line breaks stay. */
const format = (directory: string, matches: ReadonlyArray<Match>) => {
  // Reaching the limit is the sign that more may exist: 100 matches are reported as truncated, 99
  // are not.
  const truncated = matches.length === limit
  const lines = [`Found ${matches.length} matches${truncated ? " (more matches available)" : ""}`]
  // The file whose heading was written last. It starts empty so that no blank line is put before
  // the first heading.
  let current = ""
  for (const { entry, line, text } of matches) {
    // A heading is written when the path changes, so matches of one file must come one after
    // another to share it. Matches in a, a and b give the heading of a, two lines, a blank line,
    // the heading of b and one line.
    if (entry.path !== current) {
      if (current) lines.push("")
      current = entry.path
      lines.push(`${join(directory, current)}:`)
    }
    lines.push(`  Line ${line}: ${text}`)
  }
  if (truncated) lines.push("", "(Results truncated. Consider using a more specific path or pattern.)")
  return { output: lines.join("\n"), truncated }
}

export const GrepTool = Tool.define(
  "grep",
  Effect.gen(function* () {
    const fs = yield* FSUtil.Service
    const ripgrep = yield* Ripgrep.Service

    const execute = Effect.fn("GrepTool.execute")(function* (
      { pattern, path, include }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // An empty pattern is refused before the user is asked for anything.
      if (pattern === "") return yield* Tool.fail("pattern is required")
      const metadata = { pattern, path, include }
      yield* context.ask({ permission: "grep", patterns: [pattern], always: ["*"], metadata })
      const instance = yield* InstanceState.context
      const requested = absolutePath(instance, path ?? ".")
      // False for a missing path as well, so such a path is put to the next check as a file.
      const isDirectory = yield* fs.isDir(requested)
      // This stands before the check for existence, so that a path outside the project has to pass
      // it before the answer tells whether something is there.
      yield* assertExternalDirectory(context, requested, { kind: isDirectory ? "directory" : "file", reads: true })
      if (!(yield* fs.existsSafe(requested))) return yield* Tool.fail(`Path not found: ${requested}`)
      // At a named pipe ripgrep would wait for ever.
      if (!isDirectory && !(yield* fs.isFile(requested))) return yield* Tool.fail(`Not a regular file: ${requested}`)
      // Some files may be searched only by who may read them.
      if (!isDirectory) {
        // `Effect.promise` has no typed failure: if the promise is rejected, the call dies with a
        // defect instead of a message for the model.
        const patterns = yield* Effect.promise(() => rulePaths(instance, requested))
        // A search in one file asks twice: for "grep" with the pattern above, and here for "read"
        // with the paths of the file. A search in a directory asks just the first.
        yield* context.ask({ permission: "read", patterns, always: ["*"], metadata: {} })
      }

      // Ripgrep is given a directory to run in, so a single file is split: /p/src/a.ts becomes the
      // directory /p/src and the file a.ts. `format` joins the directory to the paths of the
      // matches again.
      const directory = isDirectory ? requested : dirname(requested)
      const file = isDirectory ? undefined : basename(requested)
      const matches = yield* ripgrep.grep({ cwd: directory, pattern, include, file, limit, signal: context.abort })
      const { output, truncated } = format(directory, matches)
      // Without matches the "Found 0 matches" line from `format` is dropped for a plain sentence.
      // The count in the metadata is 0 then.
      return {
        title: pattern,
        output: matches.length === 0 ? "No files found" : output,
        metadata: { matches: matches.length, truncated },
      }
    })

    return { description, parameters: Parameters, execute }
  }),
)
