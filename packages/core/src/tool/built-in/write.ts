// The tool that writes a whole file.
import { Effect, Schema } from "effect"
import * as Config from "../../config.ts"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FileMutation from "../../file-mutation.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import * as LocationMutation from "../../location-mutation.ts"
import * as Permission from "../../permission.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import { explainStale, pathHint, reported } from "./file-change.ts"

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const paths = yield* LocationMutation.Service
  const files = yield* FileMutation.Service
  const approval = yield* Approval.forFiles

  // Reads, asks, then writes, in that order. It has to run inside the file's turn, as `execute`
  // arranges, or another call of the same answer could change the file between these steps.
  const write = Effect.fnUntraced(function* (
    target: LocationMutation.Resolution,
    content: string,
    context: Tool.Context,
  ) {
    // Read before the approval, which may take long. The write receives this content as
    // `expected`, so a change made to the file in the meantime can be told from the state that the
    // user was asked about. Read after the approval, such a change would pass unnoticed. A file
    // that does not exist yet is no failure here.
    const expected = yield* FSUtil.unlessMissing(FileMutation.readRegular(fs, target.canonical))
    yield* approval.edit(context, target)
    const result = yield* files
      .writeTextPreservingBom({ target, content, expected })
      .pipe(reported(context, target), explainStale)
    return { ...result, operation: "write" as const }
  })

  const tool = Tool.make({
    description:
      "Write content to one file. Relative paths resolve within the active Location, and absolute paths inside it are accepted. An explicit absolute path outside it needs external_directory approval before the edit approval.",
    input: Schema.Struct({
      path: Schema.String.annotate({ description: `File path to write. ${pathHint}` }),
      content: Schema.String.annotate({ description: "Content to write to the file" }),
    }),
    output: Schema.Struct({
      operation: Schema.Literal("write"),
      target: Schema.String,
      resource: Schema.String,
      existed: Schema.Boolean,
    }),
    // `existed` picks the verb, so the model learns whether it replaced a file or made a new one.
    toModelOutput: ({ output }) =>
      Tool.text(`${output.existed ? "Wrote" : "Created"} file successfully: ${output.resource}`),
    reportsWrites: true,
    execute: ({ path, content }, context) =>
      Effect.gen(function* () {
        // Resolved ahead of the turn, because the turn is kept by the canonical path: two
        // spellings of one file must wait for each other.
        const target = yield* paths.resolve({ path, kind: "file" })
        // The whole of `write` waits for earlier calls on the same file. With two writes to a.ts
        // in one answer, the second reads what the first left, so its `expected` is not stale.
        return yield* context.turn.change(target.canonical)(write(target, content, context))
      }).pipe(Tool.orFail(`Unable to write ${path}`)),
  })
  return Tool.withPermission(tool, "edit")
})

export const node = makeLocationNode({
  name: "tool/write",
  layer: Tools.registered("write", make),
  deps: [
    Tools.node,
    LocationMutation.node,
    FileMutation.node,
    FSUtil.node,
    Permission.node,
    Location.node,
    Config.node,
  ],
})
