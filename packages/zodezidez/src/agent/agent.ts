// The agents of each project directory: working profiles with a prompt, a model and rules of their own, under which a
// session runs. Seven are built in; the configuration changes them and adds more.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as Reference from "@zodezidez/core/reference"
import { toError } from "@zodezidez/core/util/error-format"
import { limits } from "@zodezidez/core/util/rule-limits"
import type { Ruleset } from "@zodezidez/schema/v1/permission"
import { Context, Effect, Layer } from "effect"
import * as Auth from "../auth/index.ts"
import * as Config from "../config/config.ts"
import * as InstanceLocation from "../effect/instance-location.ts"
import * as InstanceState from "../effect/instance-state.ts"
import { fromConfig, merge, overruling } from "../permission/rules.ts"
import * as Plugin from "../plugin/index.ts"
import * as Provider from "../provider/provider.ts"
import { telemetry } from "../provider/telemetry.ts"
import * as Skill from "../skill/index.ts"
import * as Truncation from "../util/output-limits.ts"
import { builtInAgents, newAgent } from "./built-in.ts"
import { applyConfig } from "./configured.ts"
import { draft, type GeneratedAgent } from "./generate.ts"
import { externalDirectory, give, givenFolders, plansFolder } from "./given-folders.ts"
import { prompts } from "./prompts.ts"
import type { Info } from "./record.ts"

export { GeneratedAgent } from "./generate.ts"
export { Info, keyOf } from "./record.ts"

export interface GenerateInput {
  readonly description: string
  /** Without it, the default model. */
  readonly model?: Provider.ModelRef | undefined
}

export interface Interface {
  /**
   * Takes the key under which an agent is configured, or else its name. The rules of the `chat` that it works for win over
   * those of the configuration for all agents: these are as old as the instance, and the user may have chosen others.
   */
  readonly get: (key: string, chat?: Ruleset) => Effect.Effect<Info | undefined>
  /** All of them, hidden ones and subagents too: the default first, then by name. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  /** The agent for those who have not chosen one. A configuration that leaves none is a defect. */
  readonly defaultInfo: () => Effect.Effect<Info>
  /** The default agent's name. */
  readonly defaultAgent: () => Effect.Effect<string>
  /** Drafts an agent from a description of what it is for. Fails with the error of the registry or of the provider. */
  readonly generate: (input: GenerateInput) => Effect.Effect<GeneratedAgent, Error>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Agent") {}

/** Every agent may read the output that was too long for it, unless it is denied that very folder. */
const withToolOutput = (agent: Info, allowed: Ruleset): Info => {
  const isDenied = agent.permission.some(
    ({ permission, pattern, action }) =>
      permission === "external_directory" && pattern === Truncation.GLOB && action === "deny",
  )
  const others = allowed.map(({ pattern }) => pattern).filter((pattern) => pattern !== Truncation.GLOB)
  return {
    ...agent,
    permission: merge(agent.permission, limits(isDenied ? externalDirectory("deny", others) : allowed)),
  }
}

const make = Effect.gen(function* () {
  const auth = yield* Auth.Service
  const config = yield* Config.Service
  const plugin = yield* Plugin.Service
  const provider = yield* Provider.Service
  const skill = yield* Skill.Service
  const location = yield* InstanceLocation.Service

  const referenceFolders = location
    .provide(Reference.Service.use((references) => references.list()))
    .pipe(Effect.map((references) => references.map(({ path }) => path)))

  const state = yield* InstanceState.make(
    Effect.fn("Agent.state")(function* ({ worktree }) {
      const { agent: entries = {}, permission = {}, references, reference } = yield* config.get()
      const referenced = Object.keys(references ?? reference ?? {}).length > 0 ? yield* referenceFolders : []
      const sources = { skills: yield* skill.dirs(), references: referenced }
      const surroundings = {
        worktree,
        given: yield* Effect.promise(() => givenFolders(sources)),
        plans: yield* Effect.promise(() => give("write", [plansFolder])),
      }
      const toolOutput = yield* Effect.promise(() => give("read", [Truncation.DIR]))
      const configured = fromConfig(permission)
      const agentsFor = (chat: Ruleset): ReadonlyMap<string, Info> => {
        const around = { ...surroundings, user: merge(configured, overruling(configured, chat)) }
        const agents = applyConfig(builtInAgents(around), entries, (name) => newAgent(name, around))
        return new Map([...agents].map(([key, agent]) => [key, withToolOutput(agent, toolOutput)]))
      }
      return { agents: agentsFor([]), agentsFor }
    }),
  )

  const find = (agents: ReadonlyMap<string, Info>, key: string) =>
    agents.get(key) ?? [...agents.values()].find(({ name }) => name === key)

  const get = Effect.fn("Agent.get")((key: string, chat: Ruleset = []) =>
    InstanceState.use(state, ({ agents, agentsFor }) => find(chat.length === 0 ? agents : agentsFor(chat), key)),
  )

  const list = Effect.fn("Agent.list")(function* () {
    const { agents } = yield* InstanceState.get(state)
    const { default_agent: first = "build" } = yield* config.get()
    const rank = ({ name }: Info) => (name === first ? 0 : 1)
    return [...agents.values()].sort((a, b) => rank(a) - rank(b) || (a.name < b.name ? -1 : Number(a.name > b.name)))
  })

  const defaultInfo = Effect.fn("Agent.defaultInfo")(function* () {
    const { agents } = yield* InstanceState.get(state)
    const { default_agent: chosen } = yield* config.get()
    if (!chosen) {
      const agent = [...agents.values()].find(({ mode, hidden }) => mode !== "subagent" && !hidden)
      return agent ?? (yield* Effect.die(new Error("no primary visible agent found")))
    }
    const agent = find(agents, chosen)
    const fault = !agent ? "not found" : agent.mode === "subagent" ? "is a subagent" : agent.hidden && "is hidden"
    return agent && !fault ? agent : yield* Effect.die(new Error(`default agent "${chosen}" ${fault}`))
  })

  return Service.of({
    get,
    list,
    defaultInfo,
    defaultAgent: Effect.fn("Agent.defaultAgent")(() => Effect.map(defaultInfo(), ({ name }) => name)),
    generate: Effect.fn("Agent.generate")(function* ({ description, model: chosen }) {
      const { providerID, modelID } = chosen ?? (yield* provider.defaultModel())
      const model = yield* provider.getModel(providerID, modelID)
      const language = yield* provider.getLanguage(model)
      const given = { system: [prompts.generate] }
      const { system } = yield* plugin.trigger("experimental.chat.system.transform", { model }, given)
      const names = (yield* list()).map(({ name }) => name)
      const credentials = yield* auth.get(providerID)
      const tracing = yield* telemetry(yield* config.get())
      return yield* Effect.tryPromise({
        try: (signal) =>
          draft(
            {
              ...{ language, model, system, description, names },
              takesInstructions: providerID === "openai" && credentials?.type === "oauth",
              telemetry: tracing,
            },
            signal,
          ),
        catch: toError,
      })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Auth.node, Config.node, InstanceLocation.node, Plugin.node, Provider.node, Skill.node],
})
export const use = serviceUse(Service)
