// One call of an MCP tool, whether the model makes it or a script of the model: plugins hear of it before and after,
// and the user is asked.

import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js"
import { toError } from "@zodezidez/core/util/error-format"
import { Effect } from "effect"
import * as McpCatalog from "../mcp/catalog.ts"
import type * as MCP from "../mcp/index.ts"
import type * as Plugin from "../plugin/index.ts"
import type { ToolContext } from "./tool.ts"

export interface McpCall {
  readonly plugin: Pick<Plugin.Interface, "trigger">
  /** The tool's name for permissions and plugins. */
  readonly key: string
  readonly tool: MCP.ToolEntry
  /** What plugins change inside it is sent. */
  readonly args: unknown
  readonly callID: string
  readonly context: ToolContext
  /** Makes of the server's result what plugins and the caller get. */
  readonly present?: (result: CallToolResult) => CallToolResult
}

/** An interruption withdraws the question, or cancels the request. */
export const callMcpTool = Effect.fnUntraced(function* ({
  plugin,
  key,
  tool,
  args,
  callID,
  context,
  present,
}: McpCall) {
  const { sessionID, messageID, abort } = context
  const about = { tool: key, sessionID, callID }
  yield* plugin.trigger("tool.execute.before", about, { args })
  const attributes = { "tool.name": key, "tool.call_id": callID, "session.id": sessionID, "message.id": messageID }
  const request = Effect.tryPromise({
    try: (interrupted) => McpCatalog.callTool(tool, args, AbortSignal.any([abort, interrupted])),
    catch: toError,
  })
  const raw = yield* context
    .ask({ permission: key, metadata: {}, patterns: ["*"], always: ["*"] })
    .pipe(Effect.andThen(context.changes.running(() => request)), Effect.withSpan("Tool.execute", { attributes }))
  const result = present ? present(raw) : raw
  yield* plugin.trigger("tool.execute.after", { ...about, args }, result)
  return result
})
