// The tool that finds the lines of files that match a regular expression.
import { basename, dirname } from "node:path"
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Match } from "@zodezidez/schema/filesystem"
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import * as Permission from "../../permission.ts"
import * as Reference from "../../reference.ts"
import * as Ripgrep from "../../ripgrep.ts"
import * as Skill from "../../skill.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import * as SearchRoot from "./search-root.ts"

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const ripgrep = yield* Ripgrep.Service
  const root = yield* SearchRoot.make
  const approval = yield* Approval.forReading

  // Puts matches under the path of their file. Only the match just before is compared, so matches
  // of one file must be neighbours, or its heading appears again. Two matches in a and one in b
  // give: heading a, two lines, an empty line, heading b, one line.
  const listing = (matches: ReadonlyArray<typeof Match.Encoded>) =>
    matches.flatMap(({ entry: { path }, line, text }, index) => {
      const heading = [...(index > 0 ? [""] : []), `${root.absolute(path)}:`]
      // At index 0 there is no match before, so the comparison with undefined fails and the first
      // heading is written, without an empty line above it.
      return [...(path === matches[index - 1]?.entry.path ? [] : heading), `  Line ${line}: ${text}`]
    })

  return Tool.make({
    description:
      "Search file contents by regular expression within the active Location, or in one absolute managed tool-output file. Use path to narrow the search, include to filter files by glob, and limit to bound the number of matches. Returns file resources, line numbers and bounded line previews.",
    input: Schema.Struct({
      pattern: Schema.String.annotate({ description: "Regex pattern to search for in file contents" }),
      path: optional(Schema.String.annotate({ description: SearchRoot.pathDescription })),
      include: optional(
        Schema.String.annotate({
          description: 'File glob to include in the search (for example, "*.js" or "*.{ts,tsx}")',
        }),
      ),
      limit: optional(PositiveInt.annotate({ description: "Maximum matches to return" })),
    }),
    output: Schema.Array(Match),
    toModelOutput: ({ input, output }) => {
      // This case has to leave early: the "Found" line below would keep the text from being empty.
      if (output.length === 0) return Tool.text("No files found")
      const notice = SearchRoot.capNotice(output.length, input.limit)
      return Tool.text([`Found ${output.length} matches`, ...listing(output), ...notice].join("\n"))
    },
    reportsWrites: true,
    execute: ({ pattern, ...options }, context) =>
      Effect.gen(function* () {
        const target = yield* root.real(options.path)
        const isDirectory = yield* fs.isDir(target)
        // A search needs a folder to run in, so for a single file it is the parent. A missing path
        // is no directory either; it takes the same way and fails at the check for a file.
        const cwd = isDirectory ? target : dirname(target)
        yield* approval.reach(context, root.place(cwd))
        const metadata = { root: ".", ...options }
        yield* approval.ask(context, { action: "grep", resources: [pattern], save: ["*"], metadata })
        // Whether the file exists is checked only after both approvals, so a refusal comes first.
        if (!isDirectory) {
          if (!(yield* fs.isFile(target))) return yield* Effect.fail(new Error(`No file at ${target}`))
          // Searching one file shows its text, so it needs the permission to read it as well,
          // under the location's relative name for it. A rule that denies reading "*.env" thus
          // also stops a grep of "sub/.env", whether the path was given as relative or absolute.
          yield* approval.ask(context, { action: "read", resources: [root.resource(target)], save: ["*"] })
        }
        // To ripgrep a bare "-" is its standard input.
        const file = isDirectory ? undefined : `./${basename(target)}`
        const limit = SearchRoot.capped(options.limit)
        const matches = yield* ripgrep.grep({ cwd, pattern, file, include: options.include, limit })
        // For the file "sub/a" the search runs in "sub" and finds "a" there; joining the two and
        // taking the path from the location gives "sub/a" again.
        return matches.map((match) => ({
          ...match,
          entry: { ...match.entry, path: root.relative(cwd, match.entry.path) },
        }))
      }).pipe(Tool.orFail(`Unable to grep for ${pattern}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/grep",
  layer: Tools.registered("grep", make),
  deps: [Tools.node, FSUtil.node, Ripgrep.node, Location.node, Permission.node, Reference.node, Skill.node],
})
