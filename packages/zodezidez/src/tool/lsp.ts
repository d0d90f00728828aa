// The tool that asks the project's language servers about a place in a file.
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as LSP from "../lsp/lsp.ts"
import { toUri } from "../lsp/uri.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { absolutePath, worktreePath } from "./file/project-path.ts"
import * as Tool from "./tool.ts"

const description = `Talks to Language Server Protocol (LSP) servers for code intelligence.

Supported operations:
- goToDefinition: Find where a symbol is defined
- findReferences: Find all references to a symbol
- hover: Get the documentation and type information of a symbol
- documentSymbol: Get all symbols of a document
- workspaceSymbol: List the project-wide symbols that match a query
- goToImplementation: Find the implementations of an interface or abstract method
- prepareCallHierarchy: Get the call hierarchy item at a position
- incomingCalls: Find the functions that call the function at a position
- outgoingCalls: Find the functions that the function at a position calls

All operations require:
- filePath: The file to operate on
- line: The line number (1-based, as shown in editors)
- character: The character offset (1-based, as shown in editors)

workspaceSymbol also accepts:
- query: The text to search for; an empty string asks for all symbols

For workspaceSymbol, filePath is not sent in the protocol request. It is used to choose and start the matching server.

Note: servers must be configured for the file type. When none is available, an error is returned.`

/**
 * `as const` keeps the literal types that the schema and `atPosition` rely on. A new operation
 * needs either an entry in `atPosition` or a branch of its own in `run`, and a line in the
 * description above, which is all that the model reads about it.
 */
export const operations = [
  "goToDefinition",
  "findReferences",
  "hover",
  "documentSymbol",
  "workspaceSymbol",
  "goToImplementation",
  "prepareCallHierarchy",
  "incomingCalls",
  "outgoingCalls",
] as const

/**
 * Zero, negative numbers and fractions are refused here, so `run` can subtract one without ever
 * sending a negative position.
 */
const oneBased = Schema.Int.check(Schema.isGreaterThanOrEqualTo(1))

/**
 * `line` and `character` are required even for the two symbol operations, which don't use them;
 * `shown` leaves them out there.
 */
const Parameters = Schema.Struct({
  operation: Schema.Literals(operations).annotate({ description: "The LSP operation to perform" }),
  filePath: Schema.String.annotate({ description: "The absolute or relative path to the file" }),
  line: oneBased.annotate({ description: "The line number (1-based, as shown in editors)" }),
  character: oneBased.annotate({ description: "The character offset (1-based, as shown in editors)" }),
  query: Schema.optional(
    Schema.String.annotate({ description: "Search query for workspaceSymbol. Empty string requests all symbols." }),
  ),
})
type Parameters = typeof Parameters.Type

/**
 * Leads from an operation to the method of the LSP service that answers it. `documentSymbol` and
 * `workspaceSymbol` are absent because they take an address or a query instead of a position.
 */
const atPosition = {
  goToDefinition: "definition",
  findReferences: "references",
  hover: "hover",
  goToImplementation: "implementation",
  prepareCallHierarchy: "prepareCallHierarchy",
  incomingCalls: "incomingCalls",
  outgoingCalls: "outgoingCalls",
} as const

/** What the user is shown of a call: only the arguments that its operation uses. */
const shown = ({ operation, line, character }: Parameters, filePath: string, name: string) => {
  // The file only selects the server for this operation, so neither the title nor the permission
  // question mentions it.
  if (operation === "workspaceSymbol") return { title: operation, metadata: { operation } }
  if (operation === "documentSymbol") return { title: `${operation} ${name}`, metadata: { operation, filePath } }
  // The title has the path within the worktree and the metadata the absolute one. Both keep the
  // 1-based numbers of the arguments, as in `hover src/a.txt:2:3`.
  return { title: `${operation} ${name}:${line}:${character}`, metadata: { operation, filePath, line, character } }
}

export const LspTool = Tool.define(
  "lsp",
  Effect.gen(function* () {
    // Both services are taken once, when the tool is built. The instance is read anew in each
    // call, because paths depend on it.
    const fs = yield* FSUtil.Service
    const lsp = yield* LSP.Service

    // A missing query counts as the empty string, which the description promises to be a request
    // for all symbols.
    const run = Effect.fnUntraced(function* ({ operation, line, character, query = "" }: Parameters, file: string) {
      // Comes before every request, also for `workspaceSymbol`: that request carries no file, so
      // this is the one step that tells the service which file is meant.
      yield* lsp.touchFile(file, "document")
      if (operation === "workspaceSymbol") return yield* lsp.workspaceSymbol(query)
      if (operation === "documentSymbol") return yield* lsp.documentSymbol(toUri(file))
      return yield* lsp[atPosition[operation]]({ file, line: line - 1, character: character - 1 })
    })

    const execute = Effect.fn("LspTool.execute")(function* (args: Parameters, context: Tool.ToolContext) {
      const instance = yield* InstanceState.context
      const file = absolutePath(instance, args.filePath)
      const { title, metadata } = shown(args, file, worktreePath(instance, file))
      // Both permissions are settled before the file is looked up, so a refused call fails in the
      // same way whether or not the file exists.
      yield* assertExternalDirectory(context, file, { reads: true })
      // The pattern `*` makes this a question about the tool as a whole. The user sees the
      // operation and place through `metadata`.
      yield* context.ask({ permission: "lsp", patterns: ["*"], always: ["*"], metadata })
      if (!(yield* fs.existsSafe(file))) return yield* Tool.fail(`File not found: ${file}`)
      // Without this check, a file type that has no server could not be told from a search that
      // found nothing.
      if (!(yield* lsp.hasClients(file))) return yield* Tool.fail("No LSP server available for this file type.")
      const result = yield* Tool.unlessAborted(context, run(args, file))
      // An empty list becomes a sentence, which is clearer to the model than `[]`; the metadata
      // still carries the list itself.
      const output = result.length === 0 ? `No results found for ${args.operation}` : JSON.stringify(result, null, 2)
      return { title, output, metadata: { result } }
    })

    return { description, parameters: Parameters, execute }
  }),
)
