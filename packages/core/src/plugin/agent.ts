// The seven agents that every location starts with. Of their rules the last that matches decides.
import { join, relative } from "node:path"
import type { Effect as RuleEffect } from "@zodezidez/schema/permission"
import { Effect } from "effect"
import * as Agent from "../agent.ts"
import * as Global from "../global.ts"
import * as Location from "../location.ts"
import { MANAGED_DIRECTORY } from "../tool/saved-outputs.ts"
import { given, limits } from "../util/rule-limits.ts"
import { PROMPT_COMPACTION, PROMPT_EXPLORE, PROMPT_SUMMARY, PROMPT_TITLE } from "./agent/prompts.ts"
import { define } from "./define.ts"

/**
 * Used for the default agent when it has no system prompt by the time this plugin's transform has
 * laid its settings over it.
 */
const BUILD_SYSTEM =
  "You are an AI coding agent that helps the user with software engineering tasks by inspecting the workspace, making targeted changes and using tools as the configured permissions allow."

const rule =
  (effect: RuleEffect) =>
  (action: string, resource = "*") => ({ action, resource, effect })
const allow = rule("allow")
const ask = rule("ask")
const deny = rule("deny")

/**
 * Permissions are required because they are appended, while a setting left out keeps the value
 * that the agent already has in the draft.
 */
type Definition = Partial<Agent.Editable> & Pick<Agent.Editable, "permissions">

const definitions = ({ data, tmp }: Global.Paths, directory: string): Record<string, Definition> => {
  // The general question comes first and the exceptions after it, or it would override them. The
  // same list is used twice: in the defaults, and again for the explorer.
  const outside = [
    ask("external_directory"),
    ...given("read", [allow("external_directory", join(data, MANAGED_DIRECTORY, "*"))]),
    ...given("write", [allow("external_directory", join(tmp, "*"))]),
  ]
  // From broad to narrow. Reading ".env.example" matches the first rule for reading, then
  // "*.env.*", which asks, and at last its own rule, which allows it. In another order it would
  // ask.
  const defaults = [
    ...[allow("*"), ...outside, deny("question"), deny("plan_enter"), deny("plan_exit")],
    ...[allow("read"), ask("read", "*.env"), ask("read", "*.env.*"), allow("read", "*.env.example")],
  ]
  // The closing denial matches every action, so it overrides all the defaults before it.
  const behindTheScenes = (system: string): Definition => ({
    mode: "primary",
    hidden: true,
    system,
    permissions: [...defaults, deny("*")],
  })
  // The order within each list carries the meaning. The planner is denied edits first and then
  // allowed the plan files, once by a path within the project and once by the data folder's path
  // relative to the location. The explorer denies everything, then allows its few tools again. Its
  // later rule for "read" also overrides the question about ".env" files, and the rules for
  // outside folders must be repeated, since the denial covered those too.
  return {
    [Agent.defaultID]: {
      mode: "primary",
      description: "The default agent. Executes tools based on configured permissions.",
      permissions: [...defaults, allow("question"), allow("plan_enter")],
    },
    plan: {
      mode: "primary",
      description: "Plan mode. Disallows all edit tools.",
      permissions: [
        ...[...defaults, allow("question"), allow("plan_exit")],
        ...given("write", [allow("external_directory", join(data, "plans", "*"))]),
        ...limits([
          deny("edit"),
          allow("edit", join(".zodezidez", "plans", "*.md")),
          allow("edit", relative(directory, join(data, "plans", "*.md"))),
        ]),
      ],
    },
    general: {
      mode: "subagent",
      description:
        "General-purpose agent for researching complex questions and executing multi-step tasks. Use this agent to execute multiple units of work in parallel.",
      permissions: [...defaults, deny("todowrite")],
    },
    explore: {
      mode: "subagent",
      description:
        'Fast agent specialized for exploring codebases. Use this when you need to quickly find files by patterns (eg. "src/components/**/*.tsx"), search code for keywords (eg. "API endpoints"), or answer questions about the codebase (eg. "how do API endpoints work?"). When calling this agent, specify the desired thoroughness level: "quick" for basic searches, "medium" for moderate exploration, or "very thorough" for comprehensive analysis across multiple locations and naming conventions.',
      system: PROMPT_EXPLORE,
      permissions: [
        ...[...defaults, deny("*")],
        ...["grep", "glob", "webfetch", "websearch", "read"].map((action) => allow(action)),
        ...outside,
        ...limits([deny("edit")]),
      ],
    },
    compaction: behindTheScenes(PROMPT_COMPACTION),
    title: behindTheScenes(PROMPT_TITLE),
    summary: behindTheScenes(PROMPT_SUMMARY),
  }
}

export const AgentPlugin = define({
  id: "agent",
  effect: Effect.fnUntraced(function* (host) {
    const agents = definitions(yield* Global.Service, (yield* Location.Service).directory)
    yield* host.agent.transform((draft) => {
      // Permissions are split off here, because assigning them with the other settings would
      // replace the agent's list instead of adding to it.
      for (const [id, { permissions, ...settings }] of Object.entries(agents)) {
        draft.update(Agent.ID.make(id), (agent) => {
          Object.assign(agent, settings)
          // Copies: a later transform may edit them.
          agent.permissions.push(...permissions.map((each) => ({ ...each })))
          if (id === Agent.defaultID) agent.system ||= BUILD_SYSTEM
        })
      }
    })
  }),
})
