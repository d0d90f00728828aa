// Looks into the files of a project: finds text and names, lists directories, reads files.
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as LSP from "../../lsp/lsp.ts"
import { describe, instanceApi, routing, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * Wraps a string in an object, as ripgrep does in its JSON output.
 */
const Text = Schema.Struct({ text: Schema.String })
const Kind = Schema.Literals(["file", "directory"])

/**
 * The snake case names are those of a match in ripgrep's JSON output, so renaming them to suit the
 * rest would part the two. Offsets there count bytes, not characters: in the line "éa" the "a"
 * starts at 2 and ends at 3, because "é" takes two bytes in UTF-8.
 */
export const TextMatch = Schema.Struct({
  path: Text,
  /** The line that matches. */
  lines: Text,
  line_number: NonNegativeInt,
  absolute_offset: NonNegativeInt,
  submatches: Schema.Array(Schema.Struct({ match: Text, start: NonNegativeInt, end: NonNegativeInt })),
})
export type TextMatch = typeof TextMatch.Type

export const FileNode = Schema.Struct({
  name: Schema.String,
  path: Schema.String,
  absolute: Schema.String,
  type: Kind,
  ignored: Schema.Boolean,
}).annotate({ identifier: "FileNode" })
export type FileNode = typeof FileNode.Type

/**
 * Zero is a legal start and length: a file that is new with three lines has `oldStart` 0,
 * `oldLines` 0, `newStart` 1 and `newLines` 3.
 */
const Hunk = Schema.Struct({
  oldStart: NonNegativeInt,
  oldLines: NonNegativeInt,
  newStart: NonNegativeInt,
  newLines: NonNegativeInt,
  lines: Schema.Array(Schema.String),
})

const Patch = Schema.Struct({
  oldFileName: Schema.String,
  newFileName: Schema.String,
  oldHeader: optional(Schema.String),
  newHeader: optional(Schema.String),
  hunks: Schema.Array(Hunk),
  index: optional(Schema.String),
})

/**
 * `content` is a string even for binary files. When `encoding` is there it can only be "base64",
 * and the content has to be decoded before use; when it is absent, the string is the content.
 */
export const FileContent = Schema.Struct({
  type: Schema.Literals(["text", "binary"]),
  content: Schema.String,
  diff: optional(Schema.String),
  patch: optional(Patch),
  encoding: optional(Schema.Literal("base64")),
  mimeType: optional(Schema.String),
}).annotate({ identifier: "FileContent" })
export type FileContent = typeof FileContent.Type

/**
 * Published as `File`, not under the name of the constant. Generated clients take their type name
 * from the identifier, so changing it breaks them.
 */
export const FileStatus = Schema.Struct({
  path: Schema.String,
  added: NonNegativeInt,
  removed: NonNegativeInt,
  status: Schema.Literals(["added", "deleted", "modified"]),
}).annotate({ identifier: "File" })

/**
 * Adds the fields that route a request to its project. The route's own fields come last, so one
 * with the same name as a routing field would silently replace it. `const` keeps the exact field
 * types for the handlers.
 */
const withQuery = <const F extends Schema.Struct.Fields>(fields: F) => Schema.Struct({ ...routing, ...fields })

/**
 * `dirs` is the word "true" or "false", not a boolean, so the handler must compare strings:
 * "false" is truthy. The limit includes both ends, so 1 and 200 pass while 0 and 201 are rejected.
 */
const FindQuery = withQuery({
  query: Schema.String,
  dirs: Schema.optionalKey(Schema.Literals(["true", "false"])),
  type: Schema.optionalKey(Kind),
  limit: Schema.optionalKey(Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 200 }))),
})

/**
 * The description belongs to the list, not to its items, so a shared schema such as `FileNode`
 * keeps its own annotations.
 */
const many = <S extends Schema.Top>(schema: S, description: string) => Schema.Array(schema).annotate({ description })

/**
 * Text is searched by `pattern`, names and symbols by `query`. Listing and reading both require
 * `path`, so a client that wants the top directory still has to send the parameter. Only the
 * search for files has a limit in its query. None of the routes declares an error, so a failure
 * has no described shape that a client could rely on.
 */
export const FileApi = instanceApi(
  HttpApiGroup.make("file")
    .annotateMerge(OpenApi.annotations({ title: "file", description: "Experimental HttpApi file routes." }))
    .add(
      HttpApiEndpoint.get("findText", "/find", {
        query: withQuery({ pattern: Schema.String }),
        success: many(TextMatch, "Matches"),
      }).annotateMerge(
        describe("find.text", "Find text", "Search for text patterns across files in the project using ripgrep."),
      ),
      HttpApiEndpoint.get("findFile", "/find/file", {
        query: FindQuery,
        success: many(Schema.String, "File paths"),
      }).annotateMerge(
        describe(
          "find.files",
          "Find files",
          "Search for files or directories by name or pattern in the project directory.",
        ),
      ),
      HttpApiEndpoint.get("findSymbol", "/find/symbol", {
        query: withQuery({ query: Schema.String }),
        success: many(LSP.Symbol, "Symbols"),
      }).annotateMerge(
        describe(
          "find.symbols",
          "Find symbols",
          "Search for workspace symbols like functions, classes, and variables using LSP.",
        ),
      ),
      HttpApiEndpoint.get("list", "/file", {
        query: withQuery({ path: Schema.String }),
        success: many(FileNode, "Files and directories"),
      }).annotateMerge(describe("file.list", "List files", "List files and directories in a specified path.")),
      HttpApiEndpoint.get("content", "/file/content", {
        query: withQuery({ path: Schema.String }),
        success: FileContent.annotate({ description: "File content" }),
      }).annotateMerge(describe("file.read", "Read file", "Read the content of a specified file.")),
      HttpApiEndpoint.get("status", "/file/status", {
        query: WorkspaceRoutingQuery,
        success: many(FileStatus, "File status"),
      }).annotateMerge(describe("file.status", "Get file status", "Get the git status of all files in the project.")),
    ),
)
