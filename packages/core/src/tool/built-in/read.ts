// The tool that reads a text, a picture or a directory.
import { Content } from "@zodezidez/schema/filesystem"
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Image from "../../image.ts"
import * as LocationMutation from "../../location-mutation.ts"
import * as Permission from "../../permission.ts"
import * as Reference from "../../reference.ts"
import * as Skill from "../../skill.ts"
import * as ReadToolFileSystem from "../read/file-system.ts"
import { ListPage, PageInput, TextPage } from "../read/page.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"

/**
 * A whole file, a page of a text or a page of a directory.
 */
const Output = Schema.Union([Content, TextPage, ListPage])

/**
 * Tells a picture from the other outputs: a text read whole has the encoding "utf8", and a page
 * need not have the field at all, hence the test with "in".
 */
const isImage = (output: object): output is Content => "encoding" in output && output.encoding === "base64"

const make = Effect.gen(function* () {
  const reader = yield* ReadToolFileSystem.Service
  const paths = yield* LocationMutation.Service
  const images = yield* Image.Service
  const approval = yield* Approval.forReading

  // Resolves the path, gets the approvals and then lists or reads. The order matters: the approval
  // for an outside folder comes before its entry is inspected, and the one for reading before any
  // content is taken. A path that cannot be inspected fails before the user is asked about reading
  // it.
  const read = Effect.fnUntraced(function* (path: string, page: PageInput, context: Tool.Context) {
    const target = yield* paths.resolve({ path, kind: "directory" })
    const { canonical, resource } = target
    yield* approval.reach(context, target)
    const kind = yield* reader.inspect(canonical)
    yield* approval.ask(context, { action: "read", resources: [resource], save: ["*"] })
    if (kind === "directory") return yield* reader.list(canonical, page)
    const content = yield* reader.read(canonical, resource, page)
    if (!isImage(content)) return content
    const fitted = images.normalize(resource, content)
    // Without a resizer the picture goes out as it was read. Other errors, such as a picture that
    // cannot be decoded or is too large, pass on to execute.
    return yield* Effect.catchTag(fitted, "Image.ResizerUnavailableError", () => Effect.succeed(content))
  })

  return Tool.make({
    description:
      "Read a text file or a supported image, page through a large UTF-8 text file by line offset, or list a page of a directory. Relative paths resolve from the current location, absolute paths inside it are accepted, and absolute paths outside it need external_directory approval.",
    input: Schema.Struct({ path: Schema.String, ...PageInput.fields }),
    output: Output,
    // Only a picture needs parts of its own: a sentence and the file, under the path as the model
    // wrote it, so "./a.bin" stays "./a.bin". Texts and listings return no parts here.
    toModelOutput: ({ input, output }) =>
      isImage(output)
        ? [
            ...Tool.text("Image read successfully"),
            { type: "file", data: output.content, mime: output.mime, name: input.path },
          ]
        : [],
    reportsWrites: true,
    // The named errors keep their own messages because they are caught first. Whatever else fails,
    // a denial or a missing file for instance, gets the general sentence from the last step; in
    // the opposite order it would cover the useful messages too.
    execute: ({ path, ...page }, context) =>
      read(path, page, context).pipe(
        Effect.catchTag(
          ["ReadTool.BinaryFileError", "ReadTool.MediaIngestLimitError", "Image.DecodeError", "Image.SizeError"],
          ({ message }) => Tool.fail(message),
        ),
        Tool.orFail(`Unable to read ${path}`),
      ),
  })
})

export const node = makeLocationNode({
  name: "tool/read",
  layer: Tools.registered("read", make),
  deps: [
    Tools.node,
    ReadToolFileSystem.node,
    LocationMutation.node,
    Image.node,
    Permission.node,
    Reference.node,
    Skill.node,
  ],
})
