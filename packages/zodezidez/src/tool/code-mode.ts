// The tool `execute`, with which the model calls its MCP tools from one script instead of one by one. Loaded only when
// code mode is switched on.
import * as CodeMode from "@zodezidez/codemode/codemode"
import { toolError } from "@zodezidez/codemode/tool-error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { plainName } from "@zodezidez/llm/utils/plain-name"
import type { Ruleset } from "@zodezidez/schema/v1/permission"
import { Cause, Effect, Exit, Schema } from "effect"
import * as Agent from "../agent/agent.ts"
import * as MCP from "../mcp/index.ts"
import { merge, visibleTools } from "../permission/rules.ts"
import * as Plugin from "../plugin/index.ts"
import { rootOf } from "../session/current-rules.ts"
import * as Session from "../session/session.ts"
import { projectMcpResult } from "./code-mode/mcp-result.ts"
import { type DisplayedCall, trackCalls } from "./code-mode/progress.ts"
import { type Entry, type Groups, groupByServer, toolTree } from "./code-mode/tool-tree.ts"
import { callMcpTool } from "./mcp-call.ts"
import * as Tool from "./tool.ts"
import * as Truncate from "./truncate.ts"

export const CODE_MODE_TOOL = "execute"

const DESCRIPTION = "Run a confined orchestration script with access to connected MCP tools."

const Parameters = Schema.Struct({
  code: Schema.String.annotate({ description: "Script body executed by the confined interpreter." }),
})

/**
 * Both the description and the run take their tools from here, so the model is told of tools by
 * the same filter that later decides what a script can call. Client names go through `plainName`
 * because grouping compares them with the start of the tools' keys.
 */
const visibleGroups = Effect.fnUntraced(function* (mcp: MCP.Interface, agent: Agent.Info, sessionRules: Ruleset = []) {
  const tools = visibleTools(yield* mcp.tools(), merge(agent.permission, sessionRules))
  return groupByServer(tools, Object.keys(yield* mcp.clients()).map(plainName))
})

/**
 * The catalogue needs names, descriptions and schemas but never runs a tool, so each `run` is a
 * stub that fails.
 */
const describeCatalog = (groups: Groups) => {
  const tools = toolTree(groups, () => () => Effect.fail(toolError("Tool preview is not executable.")))
  return CodeMode.make({ tools }).instructions()
}

/** What the model reads after the tool's description. Without an MCP tool to call there is none, and no `execute`. */
export const describeCodeMode = (mcp: MCP.Interface, agent: Agent.Info, sessionRules?: Ruleset) =>
  Effect.map(visibleGroups(mcp, agent, sessionRules), (groups) =>
    groups.size > 0 ? describeCatalog(groups) : undefined,
  )

/**
 * The blank line appears only after some text: "ok" with the log "a" gives "ok", an empty line,
 * "Logs:" and "a", while an empty text starts directly with "Logs:".
 */
const withLogs = (text: string, { logs }: CodeMode.Result) =>
  logs ? `${text && `${text}\n\n`}Logs:\n${logs.join("\n")}` : text

/**
 * A suggestion that the message already contains is left out, so the model doesn't read it twice.
 */
const failureText = ({ message, suggestions = [] }: CodeMode.Diagnostic) =>
  [message, ...suggestions.filter((suggestion) => !message.includes(suggestion))].join("\n")

/**
 * A stopped script ends as an ordinary result marked with `error`, which keeps the list of calls
 * made so far.
 */
const cancelled = (toolCalls: ReadonlyArray<DisplayedCall>): Tool.ToolExecuteResult => ({
  title: CODE_MODE_TOOL,
  output: "Execution cancelled.",
  metadata: { toolCalls, error: true },
})

export const CodeModeTool = Tool.define(
  CODE_MODE_TOOL,
  Effect.gen(function* () {
    const agents = yield* Agent.Service
    const mcp = yield* MCP.Service
    const plugin = yield* Plugin.Service
    const sessions = yield* Session.Service
    const truncate = yield* Truncate.Service

    /** The calls of one script, numbered as they start. */
    const childCalls = (context: Tool.ToolContext, attachments: Array<Tool.Attachment>) => {
      // Shared by all the tools of one script, so a call `c1` has the children `c1/1`, `c1/2` and
      // so on, whichever tools they use.
      let count = 0
      return ({ key, tool }: Entry) =>
        (input: unknown) =>
          callMcpTool({
            plugin,
            key,
            tool,
            args: input ?? {},
            callID: `${context.callID ?? key}/${++count}`,
            context,
          }).pipe(
            Effect.withSpan("CodeMode.invokeChildTool"),
            Effect.map((result) => projectMcpResult(result, (file) => attachments.push(file))),
            Effect.catchCause((cause) => {
              // An interruption stays an interruption. As a tool error it would look to the script
              // like a failure of the tool itself. Other causes, defects included, become errors
              // with a readable message.
              if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
              const error = Cause.squash(cause)
              return Effect.fail(toolError(errorMessage(error), error))
            }),
          )
    }

    const execute = Effect.fn("CodeMode.execute")(function* (
      { code }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // Ends before any session or tool is looked up, so there are no calls to list.
      if (context.abort.aborted) return cancelled([])
      const session = yield* Effect.orDie(sessions.get(context.sessionID))
      // The agent is resolved with the rules of the root session, so that a subagent gets what its
      // chat allows. The rules of the session itself come in below, where the tools are chosen.
      const agent = yield* agents.get(context.agent, (yield* rootOf(sessions, session))?.permission)
      if (!agent) return yield* Effect.die(new Error(`Unknown agent: ${context.agent}`))
      // Filled by the child calls as they finish, and read only after the script has ended.
      const attachments: Array<Tool.Attachment> = []
      const tools = toolTree(yield* visibleGroups(mcp, agent, session.permission), childCalls(context, attachments))
      // Publishing belongs to the scope that `Effect.scoped` closes at the end of `execute`, which
      // also sends the last state of the calls.
      const { calls, hooks } = yield* trackCalls((toolCalls) =>
        context.metadata({ title: CODE_MODE_TOOL, metadata: { toolCalls } }),
      )

      // The exit is kept as a value so that the abort can be checked before a failure is raised. A
      // script that succeeded keeps its result even if the abort came late.
      const exit = yield* Effect.exit(Tool.unlessAborted(context, CodeMode.execute({ code, tools, ...hooks })))
      // An abort can also reach the script first, as a withdrawn question or a failed request.
      if (context.abort.aborted && !(Exit.isSuccess(exit) && exit.value.ok)) return cancelled(calls)
      // Raises again what was not an abort. A script's own failure is no such exit but a result
      // whose `ok` is false.
      const result = yield* exit
      if (!result.ok) {
        // The logs are added before shortening, so message and logs together keep within the
        // limit.
        const { content } = yield* truncate.output(
          withLogs(failureText(result.error), result),
          { hasFailed: true },
          agent,
        )
        return yield* Tool.fail(content)
      }
      // A string goes out without quotes; other values become indented JSON, so null reads as
      // "null".
      const text = typeof result.value === "string" ? result.value : JSON.stringify(result.value, null, 2)
      return {
        title: CODE_MODE_TOOL,
        output: withLogs(text, result),
        metadata: { toolCalls: calls },
        ...(attachments.length > 0 && { attachments }),
      }
    }, Effect.scoped)

    return { description: DESCRIPTION, parameters: Parameters, execute }
  }),
)
