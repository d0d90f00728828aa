// The tool that replaces exact text in a file. Its only tolerance is for the way in which the file ends its lines.
import { optional } from "@zodezidez/schema/base"
import * as FileDiff from "@zodezidez/schema/file-diff"
import { Effect, Schema } from "effect"
import * as Config from "../../config.ts"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FileMutation from "../../file-mutation.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import * as LocationMutation from "../../location-mutation.ts"
import { layOver } from "../../patch/lay-over.ts"
import { withPlainBreaks } from "../../patch/line-breaks.ts"
import * as Permission from "../../permission.ts"
import * as Bom from "../../util/bom.ts"
import * as Cut from "../../util/cut.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import { describeChange, explainStale, pathHint, readText, reported } from "./file-change.ts"

/**
 * Both limits affect only the preview that the model reads, not the edit.
 */
const PREVIEW_LINES = 6
const PREVIEW_WIDTH = 240

const Input = Schema.Struct({
  path: Schema.String.annotate({ description: `File path to edit. ${pathHint}` }),
  oldString: Schema.String.annotate({ description: "Exact text to replace" }),
  newString: Schema.String.annotate({ description: "Replacement text, which must differ from oldString" }),
  replaceAll: optional(
    Schema.Boolean.annotate({ description: "Replace all exact occurrences of oldString (default false)" }),
  ),
})
type Input = typeof Input.Type

/**
 * Both kinds of line ending are accepted, so oldString may use plain breaks for a file with CRLF.
 * A lone carriage return stays part of its line.
 */
const toLines = (text: string) => text.split(/\r?\n/)

const previewLines = (text: string, prefix: string) => {
  const lines = toLines(text)
  const shown = lines
    .slice(0, PREVIEW_LINES)
    .map((line) => (line.length > PREVIEW_WIDTH ? `${Cut.head(line, PREVIEW_WIDTH)}...` : line))
  // Seven lines give the first six and "...". A text that ends with a break counts an empty last
  // line, so six lines that each end with a break are already shortened.
  return [...shown, ...(lines.length > PREVIEW_LINES ? ["..."] : [])].map((line) => prefix + line)
}

/**
 * The search runs on the text with plain breaks, and the result is put together from pieces that
 * fit the file's own line endings. With "a\nb" replaced by "c\nd", the content "0\na\r\nb\r\n"
 * becomes "0\nc\r\nd\r\n". All positions below count in the plain text.
 */
const replace = (content: string, { oldString, newString, replaceAll }: Input) => {
  const { text, slice, inPlaceOf, startOf } = withPlainBreaks(content)
  const [old, next] = [toLines(oldString), toLines(newString)]
  const { length } = old.join("\n")
  // Splitting finds the matches from the left without overlap and takes the text literally.
  // "aaaaa" split at "aa" gives "", "" and "a", so there are two replacements and the result for
  // "b" is "bba".
  const pieces = text.split(old.join("\n"))
  const replacements = pieces.length - 1
  if (replacements === 0) {
    return Tool.fail(
      "Could not find oldString in the file. It must match exactly, including whitespace and indentation.",
    )
  }
  // Without replaceAll a second match is an error, since nothing tells which of them was meant.
  if (replacements > 1 && !replaceAll) {
    return Tool.fail(
      "Found multiple exact matches for oldString. Provide more surrounding context or set replaceAll to true.",
    )
  }
  // The position is the end of the last match handled. In "aaaaa" the matches are 0 to 2 and 2 to
  // 4.
  let [replaced, position] = ["", 0]
  for (const piece of pieces.slice(0, -1)) {
    const start = position + piece.length
    const end = start + length
    // The kept text need not end exactly where the match starts: startOf sets its end from the
    // matched text and the new one.
    const kept = slice(position, startOf(text.slice(start, end), start, next.join("\n")))
    replaced += kept + inPlaceOf(start, end, layOver(old, old, next))
    position = end
  }
  // The last piece has no match behind it, so it is added here and not in the loop.
  return Effect.succeed({ replaced: replaced + slice(position), replacements })
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const paths = yield* LocationMutation.Service
  const files = yield* FileMutation.Service
  const approval = yield* Approval.forFiles

  // The file is read only after the approval, so the search sees its state after any wait for the
  // user. The bytes read go along to the write, which fails if the file no longer holds them. A
  // failed search ends the call before anything is written.
  const change = Effect.fnUntraced(function* (
    target: LocationMutation.Resolution,
    input: Input,
    context: Tool.Context,
  ) {
    yield* approval.edit(context, target)
    const { bytes, text, bom } = yield* readText(fs, target.canonical)
    const { replaced, replacements } = yield* replace(text, input)
    // The byte order mark is split off before the search and put back here. If the file had none,
    // one at the start of the new text counts.
    const content = Bom.join(replaced, bom || Bom.split(replaced).bom)
    yield* files.writeIfUnchanged({ target, expected: bytes, content }).pipe(reported(context, target), explainStale)
    return { files: [yield* describeChange(target.resource, "modified", text, replaced)], replacements }
  })

  const edit = Effect.fnUntraced(function* (input: Input, context: Tool.Context) {
    const { path, oldString, newString } = input
    // Both checks come before the path is resolved, so the user is never asked about an edit that
    // can't be made.
    if (oldString === newString) return yield* Tool.fail("No changes to apply: oldString and newString are identical.")
    // Splitting at an empty string would cut the content between all its characters and take each
    // gap for a match.
    if (!oldString) return yield* Tool.fail("oldString must not be empty. Use write to create or overwrite a file.")
    const target = yield* paths.resolve({ path, kind: "file" })
    // The approval, the reading and the writing all happen within this turn, so a later edit of
    // the same answer finds the text that an earlier one left. The canonical path is the key, and
    // so an edit through a link waits for one of the file itself.
    return yield* context.turn.change(target.canonical)(change(target, input, context))
  })

  const tool = Tool.make({
    description:
      "Replace exact text in one file. Relative paths resolve within the active Location, and absolute paths inside it are accepted. An explicit absolute path outside it needs external_directory approval before the edit approval.",
    input: Input,
    output: Schema.Struct({ files: Schema.Array(FileDiff.Info), replacements: Schema.Finite }),
    // The preview is made from the input and not from the file, so it shows one replacement even
    // if many were made.
    toModelOutput: ({ input, output }) =>
      Tool.text(
        [
          `Edited file successfully: ${output.files[0]?.file}`,
          `Replacements: ${output.replacements}`,
          "```diff",
          ...previewLines(input.oldString, "-"),
          ...previewLines(input.newString, "+"),
          "```",
        ].join("\n"),
      ),
    reportsWrites: true,
    execute: (input, context) => edit(input, context).pipe(Tool.orFail(`Unable to edit ${input.path}`)),
  })
  return Tool.withPermission(tool, "edit")
})

/**
 * Location and Config are needed here by Approval.forFiles, not by the code of this tool itself.
 */
export const node = makeLocationNode({
  name: "tool/edit",
  layer: Tools.registered("edit", make),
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
