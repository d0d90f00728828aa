// The tools of each project instance: the built-in ones, the user's own and those of plugins. For every model call it
// says which of them the model gets, and how they are described to it.

import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as AppProcess from "@zodezidez/core/process"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import type { Enabled } from "@zodezidez/core/web/search"
import type { Ruleset } from "@zodezidez/schema/v1/permission"
import { Context, Effect, Layer } from "effect"
import * as Agent from "../agent/agent.ts"
import * as BackgroundJob from "../background/job.ts"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Format from "../format/index.ts"
import * as LSP from "../lsp/lsp.ts"
import * as MCP from "../mcp/index.ts"
import { evaluate } from "../permission/rules.ts"
import * as Plugin from "../plugin/index.ts"
import * as Provider from "../provider/provider.ts"
import * as Question from "../question/index.ts"
import * as Instruction from "../session/instruction.ts"
import * as Session from "../session/session.ts"
import * as SessionTodo from "../session/todo.ts"
import * as Skill from "../skill/index.ts"
import { ApplyPatchTool } from "./apply_patch.ts"
import * as CustomTools from "./custom/find.ts"
import * as PluginTool from "./custom/plugin-tool.ts"
import { EditTool } from "./edit.ts"
import { GlobTool } from "./glob.ts"
import { GrepTool } from "./grep.ts"
import { InvalidTool } from "./invalid.ts"
import { LspTool } from "./lsp.ts"
import { PlanExitTool } from "./plan.ts"
import { QuestionTool } from "./question.ts"
import { OpenBrowserTool } from "./radad_open_browser.ts"
import { ReadTool } from "./read.ts"
import { ShellTool } from "./shell.ts"
import { SkillTool } from "./skill.ts"
import { TaskTool } from "./task.ts"
import { TodoWriteTool } from "./todo.ts"
import * as Tool from "./tool.ts"
import * as Truncate from "./truncate.ts"
import { WebFetchTool } from "./webfetch.ts"
import { WebSearchTool } from "./websearch.ts"
import { WriteTool } from "./write.ts"

/**
 * The provider decides about web search and the model about the tools that change files. The agent
 * and the rules shape what is described: the list of subagents and the catalog of code mode.
 */
export interface ModelCall {
  readonly providerID: string
  /** The model as its provider names it. */
  readonly modelID: string
  readonly agent: Agent.Info
  /** The session's rules. */
  readonly permission?: Ruleset | undefined
}

/**
 * Each method reads the tools kept for the current instance. Only `tools` filters them and lets
 * plugins change how they are described.
 */
export interface Interface {
  /**
   * In the order of `all` and without any filter, so an id that a custom tool shares with a
   * built-in one occurs twice.
   */
  readonly ids: () => Effect.Effect<ReadonlyArray<string>>
  /** A later tool takes the place of an earlier one with the same id. */
  readonly all: () => Effect.Effect<ReadonlyArray<Tool.ToolInfo>>
  /** Built-in tools for work that no model has called for. */
  readonly named: () => Effect.Effect<{ readonly task: Tool.ToolInfo; readonly read: Tool.ToolInfo }>
  /** What a model gets. Permissions may still hide some of it. */
  readonly tools: (call: ModelCall) => Effect.Effect<ReadonlyArray<Tool.ToolInfo>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ToolRegistry") {}

/** Some models were trained to change files with patches; they get no other tool for it. */
const usesPatches = (modelID: string) =>
  modelID.includes("gpt-") && !modelID.includes("oss") && !modelID.includes("gpt-4")

/**
 * With "gpt-5" this shows apply_patch and hides edit and write; with "gpt-4o" or a model that has
 * "oss" in its name it is the other way round. Other ids are shown to every model.
 */
export const isShown = (id: string, modelID: string) => {
  if (id === "apply_patch") return usesPatches(modelID)
  return (id !== "edit" && id !== "write") || !usesPatches(modelID)
}

/**
 * For the provider "zodezidez" this holds whatever the flags say; any other provider needs at
 * least one of the two search services switched on.
 */
export const webSearchEnabled = (providerID: string, { exa, parallel }: Enabled) =>
  providerID === "zodezidez" || exa || parallel

/** The agents that the caller may hand a task to. */
export const describeTask = (agents: ReadonlyArray<Agent.Info>, caller: Pick<Agent.Info, "permission">) =>
  [
    "Available agent types and the tools they have access to:",
    agents
      .filter(({ name, mode }) => mode !== "primary" && evaluate("task", name, caller.permission).action !== "deny")
      .toSorted((a, b) => a.name.localeCompare(b.name))
      .map(
        ({ name, description = "This subagent should only be called manually by the user." }) =>
          `- ${name}: ${description}`,
      )
      .join("\n"),
  ].join("\n")

/**
 * Runs when the layer is built. The flags are read and the built-in tools constructed here, while
 * initialising them and finding custom tools needs an instance and happens in `state`.
 */
const make = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const mcp = yield* MCP.Service
  const plugins = yield* Plugin.Service
  const flags = yield* RuntimeFlags.Service
  const { client, enableQuestionTool, experimentalPlanMode } = flags
  // Taken from the context now because `state` does its work later, per instance. Handing these
  // services to it there leaves it with no requirements of its own.
  const services = Context.pick(
    Agent.Service,
    Config.Service,
    EventV2Bridge.Service,
    FSUtil.Service,
    Truncate.Service,
  )(yield* Effect.context<Agent.Service | Config.Service | EventV2Bridge.Service | FSUtil.Service | Truncate.Service>())

  // Clients other than these three get the question tool only if the flag asks for it.
  const canAsk = ["app", "cli", "desktop"].includes(client) || enableQuestionTool
  // The module is loaded only with its flag on. Everything below that concerns code mode tests
  // whether this is undefined.
  const codeMode = flags.experimentalCodeMode ? yield* Effect.promise(() => import("./code-mode.ts")) : undefined
  // This and `read` are kept in variables because `named` later finds them in `builtin` by
  // identity.
  const task = yield* TaskTool
  const read = yield* ReadTool
  const builtin: ReadonlyArray<Tool.Tool> = [
    yield* InvalidTool,
    ...(canAsk ? [yield* QuestionTool] : []),
    yield* ShellTool,
    read,
    yield* GlobTool,
    yield* GrepTool,
    yield* EditTool,
    yield* WriteTool,
    task,
    yield* WebFetchTool,
    yield* TodoWriteTool,
    yield* WebSearchTool,
    yield* OpenBrowserTool,
    yield* SkillTool,
    yield* ApplyPatchTool,
    ...(codeMode ? [yield* codeMode.CodeModeTool] : []),
    ...(flags.experimentalLspTool ? [yield* LspTool] : []),
    ...(experimentalPlanMode && client === "cli" ? [yield* PlanExitTool] : []),
  ]

  // Makes tools from the definitions of all plugins, in the order in which the plugins are listed.
  // A plugin without tools adds nothing, and two plugins that use the same id both keep their
  // entry.
  const fromPlugins = Effect.fnUntraced(function* (instance: InstanceContext) {
    const definitions = (yield* plugins.list()).flatMap(({ tool }) => Object.entries(tool ?? {}))
    // Each definition is handled by itself and yields a list, which is why the tool is wrapped
    // with Array.of and the lists are joined afterwards.
    const tools = yield* Effect.forEach(definitions, ([id, definition]) =>
      CustomTools.orAnnounced(id, Effect.map(PluginTool.make(id, definition, instance), Array.of)),
    )
    return tools.flat()
  })

  // Holds one set of tools for each instance, since custom tools depend on the project.
  const state = yield* InstanceState.make(
    Effect.fn("ToolRegistry.state")(function* (instance: InstanceContext) {
      // The order matters, as a later tool replaces an earlier one with the same id: a plugin's
      // tool wins over one that was found, and both win over a built-in one.
      const custom = [...(yield* CustomTools.find(instance)), ...(yield* fromPlugins(instance))]
      const ready = yield* Effect.forEach(builtin, Tool.init)
      // Effect.forEach keeps the order, so the tool at an index of `ready` comes from the same
      // index of `builtin`. Both lookups succeed because task and read are listed there
      // unconditionally. A custom tool called "task" does not change what `named` gives.
      const named = { task: ready[builtin.indexOf(task)]!, read: ready[builtin.indexOf(read)]! }
      // The mark lets `tools` tell the built-in code mode tool from a custom one that has the same
      // id.
      return { all: [...ready, ...custom.map((tool) => ({ ...tool, isCustom: true }))], named }
    }, Effect.provideContext(services)),
  )
  // An effect and not a list: each run looks up the tools of the instance that is current then.
  const all = InstanceState.use(state, (tools) => tools.all)

  /** The tool as plugins want the model to see it. Its own check of the arguments stays. */
  const define = Effect.fnUntraced(function* (tool: Tool.ToolInfo, addition: string | undefined) {
    const { id: toolID, description, parameters, jsonSchema } = tool
    // Plugins get the description and both forms of the parameters, and what comes back is used in
    // their place.
    const shown = yield* plugins.trigger("tool.definition", { toolID }, { description, parameters, jsonSchema })
    // If a plugin replaced the parameters but left the JSON schema alone, that schema still
    // describes the old parameters and is dropped below. If it replaced both, its own schema is
    // kept. The comparison is by identity.
    const isOutdated = shown.parameters !== parameters && shown.jsonSchema === jsonSchema
    return {
      ...tool,
      parameters: shown.parameters,
      jsonSchema: isOutdated ? undefined : shown.jsonSchema,
      description: [shown.description, addition].filter(Boolean).join("\n"),
    }
  })

  return Service.of({
    ids: Effect.fn("ToolRegistry.ids")(() => Effect.map(all, (tools) => tools.map(({ id }) => id))),
    all: Effect.fn("ToolRegistry.all")(() => all),
    named: Effect.fn("ToolRegistry.named")(() => InstanceState.use(state, (tools) => tools.named)),
    tools: Effect.fn("ToolRegistry.tools")(function* ({ providerID, modelID, agent, permission }) {
      // The flags are those read when the layer was built; only the provider differs from call to
      // call.
      const canSearch = webSearchEnabled(providerID, { exa: flags.enableExa, parallel: flags.enableParallel })
      // Undefined when code mode is off, and also when describing it yields undefined. In both
      // cases the filter below leaves the code mode tool out.
      const catalog = codeMode && (yield* codeMode.describeCodeMode(mcp, agent, permission))
      // With code mode off the right side is undefined, which equals no id, so this is false for
      // every tool.
      const isScripts = ({ id, isCustom }: Tool.ToolInfo) => id === codeMode?.CODE_MODE_TOOL && !isCustom
      const shown = (yield* all).filter((tool) => {
        if (isScripts(tool)) return catalog !== undefined
        // These checks go by id alone, so a custom tool called "edit" is hidden from a model that
        // uses patches just like the built-in one.
        return tool.id === WebSearchTool.id ? canSearch : isShown(tool.id, modelID)
      })
      // Depends on the calling agent's permissions, so it is worked out for each call and not kept
      // with the instance.
      const subagents = describeTask(yield* agents.list(), agent)
      const additionTo = (tool: Tool.ToolInfo) => {
        if (isScripts(tool)) return catalog
        return tool.id === task.id ? subagents : undefined
      }
      // Plugins are asked about the tools side by side, but the results keep the order of `shown`,
      // so the rule that later tools win still holds.
      return yield* Effect.forEach(shown, (tool) => define(tool, additionTo(tool)), { concurrency: "unbounded" })
    }),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * The dependencies have to cover what the built-in tools need when they are constructed, not just
 * what `make` uses itself. A tool that needs a further service needs that service's node here.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Agent.node,
    AppProcess.node,
    BackgroundJob.node,
    Config.node,
    EventV2Bridge.node,
    Format.node,
    FSUtil.node,
    Instruction.node,
    LSP.node,
    MCP.node,
    Platform.httpClient,
    Plugin.node,
    Provider.node,
    Question.node,
    Ripgrep.node,
    RuntimeFlags.node,
    Session.node,
    SessionTodo.node,
    Skill.node,
    Truncate.node,
  ],
})
export const use = serviceUse(Service)
