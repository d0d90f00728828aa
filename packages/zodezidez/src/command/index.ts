// The slash commands of each project directory: prompt templates that people run by name. Two are built in; the
// configuration, MCP servers and skills bring more. The session engine fills a template in and sends it.

import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { initialize, review } from "@zodezidez/core/plugin/command/templates"
import type * as ConfigCommand from "@zodezidez/core/v1/config/command"
import { optional } from "@zodezidez/schema/base"
import * as CommandEvent from "@zodezidez/schema/command-event"
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/config.ts"
import { projectFolder } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as MCP from "../mcp/index.ts"
import * as Skill from "../skill/index.ts"

export const Event = { Executed: CommandEvent.Executed }

export const Default = { INIT: "init", REVIEW: "review" } as const

export const Info = Schema.Struct({
  name: Schema.String,
  description: optional(Schema.String),
  agent: optional(Schema.String),
  /** As "provider/model". */
  model: optional(Schema.String),
  source: optional(Schema.Literals(["command", "mcp", "skill"])),
  /** Empty for a prompt of an MCP server, which is fetched when the command runs. */
  template: Schema.String,
  /** Without it, the agent decides whether the command runs in a session of its own. */
  subtask: optional(Schema.Boolean),
  /** The placeholders for arguments, for the user interface. */
  hints: Schema.Array(Schema.String),
}).annotate({ identifier: "Command" })
export type Info = typeof Info.Type

/** A command as the session engine runs it. */
export interface Command extends Info {
  /** The template as it is now. */
  readonly prompt: Effect.Effect<string>
  /**
   * The template is not the user's own: what looks like an embedded shell command or a file reference in it is plain
   * text.
   */
  readonly isLiteral: boolean
}

export interface Interface {
  readonly get: (name: string) => Effect.Effect<Command | undefined>
  /** In the order in which they are offered. */
  readonly list: () => Effect.Effect<ReadonlyArray<Command>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Command") {}

/** The numbered placeholders of a template, sorted as text, and the one for all arguments. */
export const hints = (template: string): ReadonlyArray<string> => [
  ...[...new Set(template.match(/\$\d+/g))].sort(),
  ...(template.includes("$ARGUMENTS") ? ["$ARGUMENTS"] : []),
]

const own = (name: string, entry: ConfigCommand.Info): Command => {
  const { template, description, agent, model, subtask } = entry
  return {
    ...{ name, description, agent, model, subtask, template },
    source: "command",
    hints: hints(template),
    prompt: Effect.succeed(template),
    isLiteral: false,
  }
}

const builtIn = (project: string): ReadonlyArray<Command> => [
  { ...own(Default.INIT, initialize(project)), isLiteral: true },
  { ...own(Default.REVIEW, review), isLiteral: true },
]

type Prompt = Effect.Success<ReturnType<MCP.Interface["prompts"]>>[string]

/** The server gets placeholders for arguments, so that its answer is a template like any other. */
const fromPrompt = (name: string, prompt: Prompt, getPrompt: MCP.Interface["getPrompt"]): Command => {
  const names = (prompt.arguments ?? []).map((argument) => argument.name)
  const placeholders = names.map((_, index) => `$${index + 1}`)
  const args = Object.fromEntries(names.map((argument, index) => [argument, placeholders[index]!]))
  return {
    ...{ name, description: prompt.description, template: "" },
    source: "mcp",
    hints: placeholders,
    prompt: Effect.map(getPrompt(prompt.client, prompt.name, args), (result) =>
      (result?.messages ?? []).map(({ content }) => (content.type === "text" ? content.text : "")).join("\n"),
    ),
    isLiteral: true,
  }
}

const fromSkill = (skill: Skill.Info): Command => {
  const directory = Skill.directoryOf(skill)
  const place = [
    "",
    `Base directory for this skill: ${directory}`,
    "Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory.",
  ]
  const template = [skill.content, ...(directory === undefined ? [] : place)].join("\n")
  return {
    ...{ name: skill.name, description: skill.description, template },
    source: "skill",
    hints: [],
    prompt: Effect.succeed(template),
    isLiteral: !Skill.isOwn(skill),
  }
}

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const mcp = yield* MCP.Service
  const skill = yield* Skill.Service

  const state = yield* InstanceState.make(
    Effect.fn("Command.state")(function* (instance) {
      const { command = {} } = yield* config.get()
      const commands = [...builtIn(projectFolder(instance))]
      commands.push(...Object.entries(command).map(([name, entry]) => own(name, entry)))
      const getPrompt: MCP.Interface["getPrompt"] = (...args) =>
        Effect.provideService(mcp.getPrompt(...args), InstanceRef, instance)
      const prompts = Object.entries(yield* mcp.prompts())
      commands.push(...prompts.map(([name, prompt]) => fromPrompt(name, prompt, getPrompt)))

      const table = new Map(commands.map((each) => [each.name, each]))
      for (const each of yield* skill.all()) if (!table.has(each.name)) table.set(each.name, fromSkill(each))
      return table
    }),
  )

  return Service.of({
    get: Effect.fn("Command.get")((name) => InstanceState.use(state, (table) => table.get(name))),
    list: Effect.fn("Command.list")(() => InstanceState.use(state, (table) => [...table.values()])),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Config.node, MCP.node, Skill.node] })
export const use = serviceUse(Service)
