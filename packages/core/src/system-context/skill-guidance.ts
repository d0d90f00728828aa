// The skills that an agent may load, as a source of the system context.
import type * as Agent from "@zodezidez/schema/agent"
import { Context, Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import { evaluate } from "../permission/rules.ts"
import * as Skill from "../skill.ts"
import * as SystemContext from "../system-context.ts"

export interface Interface {
  readonly load: (agent: { readonly info: Agent.Info | undefined }) => Effect.Effect<SystemContext.SystemContext>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SkillGuidance") {}

const codec = Schema.Array(Schema.Struct({ name: Schema.String, description: Schema.String }))

/**
 * An empty list has words of its own, because the source can remain while no skill is listed.
 */
const render = (skills: typeof codec.Type) => {
  const entries = skills.flatMap(({ name, description }) => [
    "  <skill>",
    `    <name>${name}</name>`,
    `    <description>${description}</description>`,
    "  </skill>",
  ])
  return [
    "Skills provide specialized instructions and workflows for specific tasks.",
    "Use the skill tool to load a skill when a task matches its description.",
    ...(skills.length === 0
      ? ["No skills are currently available."]
      : ["<available_skills>", ...entries, "</available_skills>"]),
  ].join("\n")
}

const make = Effect.gen(function* () {
  const skills = yield* Skill.Service
  return Service.of({
    load: Effect.fn("SkillGuidance.load")(function* ({ info }) {
      // Without agent info there are no permissions to judge by, so the source is left out.
      if (!info) return SystemContext.empty
      const permitted = Skill.available(yield* skills.list(), info)
      // Leaves the source out only if nothing is permitted and the wildcard is denied too. With
      // nothing permitted but no such denial, the model is told that no skills are currently
      // available.
      if (permitted.length === 0 && evaluate("skill", "*", info.permissions).effect === "deny")
        return SystemContext.empty
      // A permitted skill without a description is not told. Two permitted skills, one of them
      // undescribed, give a list of one, and the list may become empty here.
      const described = permitted.flatMap(({ name, description }) => (description ? [{ name, description }] : []))
      return SystemContext.make({
        key: SystemContext.Key.make("core/skill-guidance"),
        codec,
        load: Effect.succeed(described.sort((a, b) => a.name.localeCompare(b.name))),
        baseline: render,
        // The key does not depend on the agent, so a list for another agent, compared with the
        // same snapshot, is told as an update that replaces the old one.
        update: (_, skills) =>
          `The available skills have changed. This list supersedes the previous available skills list.\n${render(skills)}`,
        removed: () => "Skill guidance is no longer available. Do not use any previously listed skill.",
      })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Skill.node] })
