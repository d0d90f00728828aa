// The parts of a system prompt that depend on the model, the directory and the agent. The session engine asks for them
// at every step, so each tells how things are at that moment.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Reference from "@zodezidez/core/reference"
import * as ReferenceGuidance from "@zodezidez/core/system-context/reference-guidance"
import type * as PermissionV1 from "@zodezidez/schema/v1/permission"
import { Context, Effect, Layer } from "effect"
import * as InstanceLocation from "../effect/instance-location.ts"
import * as MCP from "../mcp/index.ts"
import { disabled, merge } from "../permission/rules.ts"
import * as Project from "../project/project.ts"
import type { Model } from "../provider/record.ts"
import * as Skill from "../skill/index.ts"

export { provider } from "./system-family.ts"

export interface Interface {
  /** The model, the machine and the project; then the references that have a description, if there are any. */
  readonly environment: (model: Pick<Model, "providerID" | "api">) => Effect.Effect<ReadonlyArray<string>>
  /** The skills that the agent may load; nothing when it may load none. */
  readonly skills: (agent: Skill.Reader) => Effect.Effect<string | undefined>
  /** What the MCP servers say about their tools, as far as the agent has any of them in this session. */
  readonly mcp: (agent: Skill.Reader, session?: PermissionV1.Ruleset) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SystemPrompt") {}

/** Weekday, month, day and year, in the machine's own time. */
const today = () => new Date().toDateString()

const serverBlock = ({ name, instructions }: MCP.Instructions) => [
  `  <server name="${name}">`,
  ...instructions.split("\n").map((line) => `    ${line}`),
  "  </server>",
]

const referenceBlocks = (references: ReadonlyArray<Reference.Info>) => {
  const described = ReferenceGuidance.described(references)
  return described.length === 0 ? [] : [ReferenceGuidance.render(described)]
}

const make = Effect.gen(function* () {
  const skill = yield* Skill.Service
  const mcp = yield* MCP.Service
  const location = yield* InstanceLocation.Service
  const projects = yield* Project.Service

  // A chat goes on where no location can be built, as in a directory that was deleted.
  const references = location
    .provide(Reference.Service.use(({ list }) => list()))
    .pipe(
      Effect.catchDefect((error) =>
        Effect.as(Effect.logWarning("failed to list references", { error: String(error) }), []),
      ),
    )

  return Service.of({
    environment: Effect.fn("SystemPrompt.environment")(function* ({ providerID, api }) {
      const { directory, worktree, project } = yield* projects.current()
      const lines = [
        `You are powered by the model named ${api.id}. The exact model ID is ${providerID}/${api.id}`,
        "Here is some useful information about the environment you are running in:",
        "<env>",
        `  Working directory: ${directory}`,
        `  Workspace root folder: ${worktree}`,
        `  Is directory a git repo: ${project.vcs === "git" ? "yes" : "no"}`,
        `  Platform: ${process.platform}`,
        `  Today's date: ${today()}`,
        "</env>",
      ]
      return [lines.join("\n"), ...referenceBlocks(yield* references)]
    }),

    skills: Effect.fn("SystemPrompt.skills")(function* (agent) {
      if (disabled(["skill"], agent.permission).has("skill")) return undefined
      return [
        "Skills provide specialized instructions and workflows for specific tasks.",
        "Use the skill tool to load a skill when a task matches its description.",
        Skill.fmt(yield* skill.available(agent), { verbose: true }),
      ].join("\n")
    }),

    mcp: Effect.fn("SystemPrompt.mcp")(function* (agent, session = []) {
      const rules = merge(agent.permission, session)
      const isUseful = ({ tools }: MCP.Instructions) =>
        tools.length === 0 || disabled(tools, rules).size < new Set(tools).size
      const servers = (yield* mcp.instructions()).filter(isUseful)
      if (servers.length === 0) return undefined
      return ["<mcp_instructions>", ...servers.flatMap(serverBlock), "</mcp_instructions>"].join("\n")
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Skill.node, MCP.node, InstanceLocation.node, Project.node],
})
