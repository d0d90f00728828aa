// The tools that the model may call in one step: those of the registry and those of MCP servers, each wrapped in what
// every call needs.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { FileTurns } from "@zodezidez/core/tool/file-turns"
import type { JsonSchema } from "@zodezidez/llm/schema/ids"
import { isRecord } from "@zodezidez/llm/utils/record"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type { ToolExecutionOptions, ToolSet } from "ai"
import { Context, Effect, Layer } from "effect"
import * as Agent from "../agent/agent.ts"
import * as EffectBridge from "../effect/bridge.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as McpCatalog from "../mcp/catalog.ts"
import * as MCP from "../mcp/index.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import type * as Provider from "../provider/provider.ts"
import * as ProviderTransform from "../provider/transform.ts"
import * as ToolJsonSchema from "../tool/json-schema.ts"
import { callMcpTool } from "../tool/mcp-call.ts"
import type { PromptOps } from "../tool/prompt-ops.ts"
import * as ToolRegistry from "../tool/registry.ts"
import type { PermissionRequest, ToolContext, ToolInfo } from "../tool/tool.ts"
import * as Truncate from "../tool/truncate.ts"
import { awaitAnswer } from "./processor/tool-calls.ts"
import { placeFiles } from "./processor/tool-output.ts"
import type * as SessionProcessor from "./processor.ts"
import type * as Session from "./session.ts"
import { fromToolResult } from "./tools/mcp-content.ts"
import { resourceServers, resourceTools } from "./tools/resource-tools.ts"

/**
 * All that stays the same for the calls of one step. The tools close over it, so a set resolved
 * for one message must not be used for another.
 */
export interface ResolveInput {
  readonly agent: Agent.Info
  readonly session: Pick<Session.Info, "id" | "permission">
  /** Run for each question that a tool asks. */
  readonly rules: Effect.Effect<Permission.Rules>
  readonly model: Provider.Model
  /** Of the message that the calls belong to. */
  readonly processor: Pick<SessionProcessor.Handle, "message" | "updateToolCall" | "completeToolCall" | "changesOf">
  /** The user has named a subagent. */
  readonly bypassAgentCheck: boolean
  /** The history as the model sees it in this step. */
  readonly messages: ReadonlyArray<SessionV1.WithParts>
  /**
   * Not used here, only handed to the tools in the `extra` of their context.
   */
  readonly promptOps: PromptOps
}

export interface Interface {
  /**
   * Gives the tools by the name under which the model calls them. They run when their `execute` is
   * called, not while they are resolved.
   */
  readonly resolve: (input: ResolveInput) => Effect.Effect<ToolSet>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionTools") {}

type Options = Pick<ToolExecutionOptions, "toolCallId" | "abortSignal">

/** What a call of a tool is made of. */
interface Call {
  /**
   * The same object goes to the plugins and the tool, so changes made in place by `before` are
   * what the tool gets. Copying it on the way would cut the plugins off.
   */
  readonly args: unknown
  readonly context: ToolContext
  /** Tells the plugins, whose changes to the arguments count. */
  readonly before: Effect.Effect<unknown>
  /**
   * What it gives back is dropped by the runners below. Plugins change the output by altering the
   * object that they are passed.
   */
  readonly after: (output: unknown) => Effect.Effect<unknown>
}

const make = Effect.gen(function* () {
  const flags = yield* RuntimeFlags.Service
  const mcp = yield* MCP.Service
  const permissions = yield* Permission.Service
  const plugin = yield* Plugin.Service
  const registry = yield* ToolRegistry.Service
  const truncation = yield* Truncate.Service

  // Fills one set in three rounds: the registry's tools, the resource tools if a server offers
  // resources, and the tools of MCP servers unless code mode is on. All go through `add`, which
  // makes the call's context and turns its effect into the promise that the "ai" package expects.
  const resolve = Effect.fn("SessionTools.resolve")(function* (input: ResolveInput) {
    const { agent, session, model, processor, promptOps, bypassAgentCheck, messages, rules } = input
    const { id: sessionID, permission } = session
    const { id: messageID } = processor.message
    const ids = { sessionID, messageID }
    // Loaded when tools are first resolved rather than with this module, whose static import of
    // the package is for types alone. A load that fails is a defect, not an error that callers can
    // catch by type.
    const { jsonSchema, tool } = yield* Effect.promise(() => import("ai"))
    const bridge = yield* EffectBridge.make()
    const truncate = (text: string) => truncation.output(text, {}, agent)

    // Runs `by` anew for every question, so rules changed during the step count for the next one.
    // The rules are spread last and win over fields of the same name in the request. The call ID
    // must be there, as it is in contexts from `contextOf`.
    const ask = (request: PermissionRequest, { callID, abort }: Pick<ToolContext, "callID" | "abort">, by = rules) =>
      Effect.flatMap(by, (current) =>
        permissions.ask({ ...request, sessionID, tool: { messageID, callID: callID! }, ...current }, abort),
      ).pipe(awaitAnswer(processor.updateToolCall, callID!))

    /** The user's own tools ask by themselves or not at all, unless a rule names one. */
    const askByName = (id: string, context: ToolContext) => {
      // The allow stands first, with the rules that name the tool behind it. If none does, the
      // allow is all that is left and nobody is asked. General rules, such as one for "*", are
      // meant to be kept out by `naming`.
      const named = Effect.map(rules, ({ ruleset, rootRuleset = [] }) => ({
        ruleset: [{ permission: id, pattern: "*", action: "allow" as const }, ...Permission.naming(id, ruleset)],
        rootRuleset: Permission.naming(id, rootRuleset),
      }))
      return ask({ permission: id, patterns: ["*"], always: ["*"], metadata: {} }, context, named)
    }

    const contextOf = (args: unknown, { toolCallId: callID, abortSignal }: Options): ToolContext => {
      // A call without a signal gets one that never aborts, so the code after it can rely on
      // `abort` being set.
      const abort = abortSignal ?? new AbortController().signal
      return {
        sessionID,
        messageID,
        callID,
        agent: Agent.keyOf(agent),
        abort,
        messages,
        extra: { model, bypassAgentCheck, promptOps },
        metadata: (update) => processor.updateToolCall(callID, showProgress(args, update)),
        changes: processor.changesOf(callID),
        // Tools give just the request; which call is asking is fixed here and can't be mistaken by
        // them.
        ask: (request) => ask(request, { callID, abort }),
      }
    }

    // A later tool with the same ID replaces an earlier one but keeps its place in the order of
    // keys.
    const tools: ToolSet = {}
    const add = (
      id: string,
      description: string,
      schema: JsonSchema,
      run: (call: Call) => Effect.Effect<SessionProcessor.ToolOutput, Error>,
    ) => {
      // Runs for each call. `run` is called at once, in the order in which the calls are made,
      // whereas the effect that it returns is started by the bridge.
      const execute = (args: unknown, options: Options) => {
        const about = { tool: id, sessionID, callID: options.toolCallId }
        const context = contextOf(args, options)
        // `before` and `after` are effects that have not run yet. It is up to each runner to place
        // them, or to leave them out.
        const output = run({
          args,
          context,
          before: plugin.trigger("tool.execute.before", about, { args }),
          after: (output) => plugin.trigger("tool.execute.after", { ...about, args }, output),
        })
        // Nobody reads the results of a stream that was closed.
        const record = (output: SessionProcessor.ToolOutput) =>
          context.abort.aborted ? processor.completeToolCall(options.toolCallId, output) : Effect.void
        // `tap` records successful outputs only and still returns them; a failure rejects the
        // promise without being stored here.
        return bridge.promise(Effect.tap(output, record))
      }
      tools[id] = tool({ description, inputSchema: jsonSchema(ProviderTransform.schema(model, schema)), execute })
    }

    // The order matters: plugins may change the arguments first, then the user's own tools are
    // asked about by name, then the tool runs. A failure ends the sequence, so after a refusal
    // neither the tool nor `after` runs.
    const runListed = Effect.fnUntraced(function* (tool: ToolInfo, { args, context, before, after }: Call) {
      yield* before
      if (tool.isCustom) yield* askByName(tool.id, context)
      const run = tool.isCustom ? runCustom(tool, args, context) : tool.execute(args, context)
      // Gives files their IDs before the plugins see the output, so that they work on the very
      // object that is returned.
      const output = placeFiles(yield* run, ids)
      yield* after(output)
      return output
    })
    // One for the whole step and shared by its tools, since the calls to be put in order may be of
    // different tools.
    const turns = new FileTurns()
    const listed = yield* registry.tools({ modelID: model.api.id, providerID: model.providerID, agent, permission })
    for (const each of listed) {
      add(each.id, each.description, ToolJsonSchema.fromTool(each), (call) => {
        if (!each.changesFiles) return runListed(each, call)
        // Here, since the calls begin in their order and plugins may take their time.
        const turn = turns.join()
        // The turn is added to a copy of the context, for tools that change files and no others.
        const run = runListed(each, { ...call, context: { ...call.context, turn } })
        // Ends the turn whether the call succeeds, fails or is interrupted. `end` is passed
        // without its object, so it must work without `this`.
        return Effect.ensuring(run, Effect.sync(turn.end))
      })
    }

    if (resourceServers(yield* mcp.clients()).length > 0) {
      for (const { id, description, schema, prepare } of resourceTools({ mcp, truncate })) {
        add(
          id,
          description,
          schema,
          Effect.fnUntraced(function* ({ args, context, before, after }) {
            // Checks the arguments before anything else happens. The request and the work are
            // settled at this point, so the plugins that are told next no longer alter which
            // server or URI is meant.
            const { request, run } = yield* prepare(args)
            yield* before
            yield* context.ask(request)
            const output = placeFiles(yield* run(context), ids)
            yield* after(output)
            return output
          }),
        )
      }
    }

    // With code mode the model calls the tools of MCP servers from within scripts.
    if (flags.experimentalCodeMode) return tools

    for (const [key, entry] of Object.entries(yield* mcp.tools())) {
      add(
        key,
        entry.def.description ?? "",
        McpCatalog.modelSchema(entry.def),
        Effect.fnUntraced(function* ({ args, context }) {
          // Plugins and permissions are left to `callMcpTool`, which gets the plugin service and
          // the context for it; that is why this runner doesn't use `before` and `after`.
          const call = { plugin, key, tool: entry, args, callID: context.callID!, context }
          const { content, metadata } = yield* callMcpTool({ ...call, present: McpCatalog.toModelResult })
          const { texts, attachments } = fromToolResult(content)
          // Pieces of text are set apart by a blank line and shortened as one. Whatever truncation
          // tells besides the text goes into the metadata, where it wins over fields of the same
          // name from the server.
          const { content: output, ...spill } = yield* truncate(texts.join("\n\n"))
          return placeFiles(
            { title: "", metadata: { ...(isRecord(metadata) && metadata), ...spill }, output, attachments, content },
            ids,
          )
        }),
      )
    }
    return tools
  })

  return Service.of({ resolve })
})

/** Nobody knows which files it changes. What the user does while it asks is not its doing. */
const runCustom = ({ execute }: ToolInfo, args: unknown, context: ToolContext) =>
  context.changes.running((pause) => execute(args, { ...context, ask: (request) => pause(context.ask(request)) }))

/** A call that has ended stays as it is. */
const showProgress =
  (args: unknown, update: Parameters<ToolContext["metadata"]>[0]) =>
  (part: SessionV1.ToolPart): SessionV1.ToolPart => {
    const { state } = part
    // Progress may arrive after the call has completed or failed, and would otherwise set it back
    // to running.
    if (state.status !== "pending" && state.status !== "running") return part
    // A running call keeps its start. One that is still pending starts now.
    const time = state.status === "running" ? state.time : { start: Date.now() }
    // The state is built anew from this update: a title or metadata from an earlier one is gone
    // unless given again. `time` comes last so that an update can't replace it.
    return { ...part, state: { status: "running", input: args as SessionV1.ToolState["input"], ...update, time } }
  }

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [MCP.node, Permission.node, Plugin.node, RuntimeFlags.node, ToolRegistry.node, Truncate.node],
})
