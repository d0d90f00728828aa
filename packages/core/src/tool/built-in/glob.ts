// The tool that finds files by a pattern for their paths.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Entry } from "@zodezidez/schema/filesystem"
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Location from "../../location.ts"
import * as Permission from "../../permission.ts"
import * as Reference from "../../reference.ts"
import * as Ripgrep from "../../ripgrep.ts"
import * as Skill from "../../skill.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import * as SearchRoot from "./search-root.ts"

/**
 * The layer runs this once: the services are taken here, and each call of the tool then goes
 * through the closures below.
 */
const make = Effect.gen(function* () {
  const ripgrep = yield* Ripgrep.Service
  const root = yield* SearchRoot.make
  const approval = yield* Approval.forReading

  return Tool.make({
    description:
      "Find files by glob pattern within the active Location. Returns short relative file resources. Use a relative path to narrow the search and limit to bound the number of results.",
    input: Schema.Struct({
      pattern: Schema.String.annotate({ description: "Glob pattern to match files against" }),
      path: optional(Schema.String.annotate({ description: SearchRoot.pathDescription })),
      limit: optional(PositiveInt.annotate({ description: "Maximum results to return" })),
    }),
    output: Schema.Array(Entry),
    toModelOutput: ({ input, output }) => {
      // The stored output has paths relative to the location, while the model reads absolute ones.
      // With no results and no notice the joined text is empty, so the fallback sentence takes its
      // place.
      const paths = output.map(({ path }) => root.absolute(path))
      return Tool.text([...paths, ...SearchRoot.capNotice(paths.length, input.limit)].join("\n") || "No files found")
    },
    reportsWrites: true,
    execute: ({ pattern, ...options }, context) =>
      Effect.gen(function* () {
        const cwd = yield* root.real(options.path)
        // The folder must be approved before the search itself is, and both come before ripgrep
        // starts. The real folder is judged, so a link that leads out of the location counts as
        // outside.
        yield* approval.reach(context, root.place(cwd))
        // A path "sub" gives root "sub" and path "sub"; without a path, root is ".".
        const metadata = { root: options.path ?? ".", ...options }
        yield* approval.ask(context, { action: "glob", resources: [pattern], save: ["*"], metadata })
        // A limit of 20000 becomes 10000 here, and so does a missing one.
        const entries = yield* ripgrep.glob({ cwd, pattern, limit: SearchRoot.capped(options.limit) })
        // Ripgrep names files from cwd, so "a.md" found in "sub" has to become "sub/a.md" before
        // it is stored.
        return entries.map((entry) => ({ ...entry, path: root.relative(cwd, entry.path) }))
      }).pipe(Tool.orFail(`Unable to find files matching ${pattern}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/glob",
  layer: Tools.registered("glob", make),
  deps: [Tools.node, Ripgrep.node, Location.node, Permission.node, Reference.node, Skill.node],
})
