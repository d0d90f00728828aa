/*
 * Checks which agents a project has, which of them is the default, and what their permission rules
 * decide. `run` builds the real agent node over mocks for configuration, skills, credentials,
 * plugins and providers, so a test varies only the configuration. The folders and links are made
 * once, when the module loads, and are shared by the tests. Permission cases go through `evaluate`
 * and compare the resulting action, so they hold however the rules are arranged inside an agent.
 */
import { mkdirSync, symlinkSync } from "node:fs"
import { join, relative } from "node:path"
import { it } from "@effect/vitest"
import * as AppNodeBuilder from "@zodezidez/core/effect/app-node-builder"
import * as Global from "@zodezidez/core/global"
import { Cause, Effect, Exit, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Auth from "../auth/index.ts"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { evaluate, fromConfig } from "../permission/rules.ts"
import * as Plugin from "../plugin/index.ts"
import * as Provider from "../provider/provider.ts"
import * as Skill from "../skill/index.ts"
import { folder } from "../testing/folder.ts"
import { GLOB } from "../util/output-limits.ts"
import * as Agent from "./agent.ts"

/**
 * Both the directory and the worktree of the instance. Patterns for edits are written relative to
 * it.
 */
const worktree = "/work/project"
const skills = folder({ "review/SKILL.md": "" })
/**
 * The skill mock reports only this link, while the cases below also ask about the folder behind
 * it. They pass only if links are resolved and both paths are given to the agents.
 */
const linkedSkills = join(folder(), "linked")
symlinkSync(skills, linkedSkills)
const plans = folder()
// The parent must exist before the link is made. `symlinkSync` throws if the link is already
// there, so the data directory must not yet hold `plans`.
mkdirSync(Global.Path.data, { recursive: true })
symlinkSync(plans, join(Global.Path.data, "plans"))

/** Runs a test with the agents of a project that has this configuration. */
const run = <A, E>(config: Config.Info, body: (agents: Agent.Interface) => Effect.Effect<A, E>) =>
  Effect.flatMap(Agent.Service, body).pipe(
    Effect.provide(
      AppNodeBuilder.build(Agent.node, [
        [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed(config) })],
        [Skill.node, Layer.mock(Skill.Service, { dirs: () => Effect.succeed([linkedSkills]) })],
        [Auth.node, Layer.mock(Auth.Service, {})],
        [Plugin.node, Layer.mock(Plugin.Service, {})],
        [Provider.node, Layer.mock(Provider.Service, {})],
      ]),
    ),
    Effect.provideService(InstanceRef, { directory: worktree, worktree, project: {} } as InstanceContext),
  )

const names = (agents: ReadonlyArray<Agent.Info>) => agents.map(({ name }) => name)

describe("the list", () => {
  it.effect("has the built-in agents, the default first", () =>
    run({}, (agents) =>
      Effect.gen(function* () {
        const all = yield* agents.list()
        // `build` leads because it is the default, and the others follow by name.
        expect(names(all)).toEqual(["build", "compaction", "explore", "general", "plan", "summary", "title"])
        expect(names(all.filter(({ hidden }) => hidden))).toEqual(["compaction", "summary", "title"])
        // With no default configured, this comes from the first visible agent that is no subagent,
        // not from the sorted list.
        expect(yield* agents.defaultAgent()).toBe("build")
      }),
    ),
  )

  // Covers disabling, changing, adding and renaming in one configuration. Disabling the key
  // `unknown`, which no agent has, must not create an agent.
  it.effect("changes with the configuration", () =>
    run(
      {
        default_agent: "plan",
        agent: {
          build: { disable: true },
          unknown: { disable: true },
          title: { top_p: 0.5, options: { b: 2 } },
          review: { prompt: "Review.", model: "maker/series/model", permission: { bash: "deny" } },
          docs: { name: "Documentation", mode: "subagent" },
        },
        permission: { bash: "ask" },
      },
      (agents) =>
        Effect.gen(function* () {
          const all = yield* agents.list()
          // `plan` leads as the configured default. `Documentation` precedes `compaction` because
          // names are compared by character code, where capitals come before small letters.
          expect(names(all)).toEqual([
            ...["plan", "Documentation", "compaction", "explore", "general", "review", "summary", "title"],
          ])
          const review = yield* agents.get("review")
          expect(review).toMatchObject({ mode: "all", native: false, prompt: "Review.", options: {} })
          // Only the first slash separates provider from model, so the model ID may contain
          // slashes itself.
          expect(review?.model).toEqual({ providerID: "maker", modelID: "series/model" })
          // The agent's own denial wins over the `ask` that the configuration sets for all agents.
          expect(review && evaluate("bash", "ls", review.permission).action).toBe("deny")
          // The entry does not mention the temperature, so a partial change must leave the
          // built-in value in place.
          expect(yield* agents.get("title")).toMatchObject({ topP: 0.5, temperature: 0.5, options: { b: 2 } })
          // `toBe` demands the same object: the lookup tries the key first and then the name, and
          // both must reach one record.
          expect(yield* agents.get("Documentation")).toBe(yield* agents.get("docs"))
          expect(Agent.keyOf((yield* agents.get("docs"))!)).toBe("docs")
          // A disabled agent is simply absent; looking it up is no failure.
          expect(yield* agents.get("build")).toBeUndefined()
        }),
    ),
  )
})

describe("the default agent", () => {
  // The second column holds either the agent's name or the message of the defect. A configured
  // default that does not qualify is reported and never replaced by another agent. With none
  // configured, `plan` steps in for a disabled `build`, and hiding `plan` as well leaves no
  // candidate.
  it.effect.each<readonly [Config.Info, string]>([
    [{ default_agent: "plan" }, "plan"],
    [{ agent: { build: { disable: true } } }, "plan"],
    [{ default_agent: "explore" }, 'default agent "explore" is a subagent'],
    [{ default_agent: "title" }, 'default agent "title" is hidden'],
    [{ default_agent: "nobody" }, 'default agent "nobody" not found'],
    [{ agent: { build: { disable: true }, plan: { hidden: true } } }, "no primary visible agent found"],
  ])("of %j", ([config, expected]) =>
    run(config, (agents) =>
      Effect.map(Effect.exit(agents.defaultAgent()), (exit) =>
        expect(Exit.isSuccess(exit) ? exit.value : (Cause.squash(exit.cause) as Error).message).toBe(expected),
      ),
    ),
  )
})

describe("the rules", () => {
  // Gives a file outside the worktree the form in which edits are matched. From `/work/project`,
  // the folder `/a/b` becomes `../../a/b/x.md`.
  const fromWorktree = (...path: ReadonlyArray<string>) => relative(worktree, join(...path, "x.md"))

  // The configuration is empty, so these are the built-in rules. The plans folder is tried through
  // its link and by its real path, as are the skills. Near misses mark the limits of a rule:
  // `.env.example` is allowed where `a.env.local` asks, and `plan` may start `explore` but not
  // `general`.
  it.effect.each<readonly [agent: string, permission: string, pattern: string, action: string]>([
    ["build", "read", "src/.env", "ask"],
    ["build", "read", "a.env.local", "ask"],
    ["build", "read", ".env.example", "allow"],
    ["build", "question", "*", "allow"],
    ["build", "plan_exit", "*", "deny"],
    ["build", "doom_loop", "*", "ask"],
    ["build", "external_directory", "/etc/*", "ask"],
    ["build", "external_directory", GLOB, "allow"],
    ["build", "external_directory", `${Global.Path.tmp}/*`, "allow"],
    ["build", "external_directory", `${linkedSkills}/scripts/*`, "allow"],
    ["build", "external_directory", `${skills}/scripts/*`, "allow"],
    ["plan", "edit", "src/a.ts", "deny"],
    ["plan", "edit", ".zodezidez/plans/x.md", "allow"],
    ["plan", "edit", fromWorktree(Global.Path.data, "plans"), "allow"],
    ["plan", "edit", fromWorktree(plans), "allow"],
    ["plan", "task", "general", "deny"],
    ["plan", "task", "explore", "allow"],
    ["general", "todowrite", "*", "deny"],
    ["explore", "read", ".env", "allow"],
    ["explore", "edit", "a.ts", "deny"],
    ["explore", "doom_loop", "*", "deny"],
    ["explore", "external_directory", `${skills}/*`, "allow"],
    ["explore", "external_directory", "/etc/*", "ask"],
    ["title", "read", "a.ts", "deny"],
  ])("of %s for %s of %s", ([name, permission, pattern, action]) =>
    run({}, (agents) =>
      Effect.map(agents.get(name), (agent) =>
        expect(evaluate(permission, pattern, agent?.permission ?? []).action).toBe(action),
      ),
    ),
  )

  // Stands for the rules of the chat that an agent works for. It differs from the configurations
  // below on purpose, so the action shows which side won.
  const chat = fromConfig({ "*": "allow", bash: "allow", edit: "ask" })

  // The chat overrides what the configuration says for all agents: `bash` is allowed despite a
  // general `deny`. An agent's own entry still beats the chat, as the `ask` for `general` shows.
  // The chat's `*` does not widen `explore`, which keeps refusing `edit` and `skill`.
  it.effect.each<readonly [Config.Info, agent: string, permission: string, action: string]>([
    [{ permission: { "*": "ask" } }, "general", "grep", "allow"],
    [{ permission: { bash: "deny" } }, "general", "bash", "allow"],
    [{ permission: { "*": "allow" } }, "general", "edit", "ask"],
    [{ permission: { "gh_*": "ask" } }, "general", "gh_list", "allow"],
    [{ permission: { "gh_*": "ask" } }, "explore", "skill", "deny"],
    [{ permission: { "*": "ask" }, agent: { general: { permission: { bash: "ask" } } } }, "general", "bash", "ask"],
    [{ permission: { "*": "ask" } }, "explore", "edit", "deny"],
    [{ permission: { bash: "ask" } }, "explore", "skill", "deny"],
    [{}, "explore", "skill", "deny"],
  ])("of %j leave to the chat only what they say for all agents: %s for %s", ([config, name, permission, action]) =>
    run(config, (agents) =>
      Effect.map(agents.get(name, chat), (agent) =>
        expect(evaluate(permission, "a", agent?.permission ?? []).action).toBe(action),
      ),
    ),
  )

  it.effect("keep an agent out of the tool output only when they name it", () => {
    // Builds the entry of an agent that denies one pattern of outside folders.
    const denying = (pattern: string) => ({ permission: { external_directory: { [pattern]: "deny" as const } } })
    return run({ permission: { read: "deny" }, agent: { a: denying("*"), b: denying(GLOB) } }, (agents) =>
      Effect.gen(function* () {
        const actions = yield* Effect.forEach(["a", "b"], (name) =>
          Effect.map(agents.get(name), (agent) => evaluate("external_directory", GLOB, agent!.permission).action),
        )
        // Agent `a` denies everything outside but does not name the output folder, so the
        // allowance added last wins. Agent `b` denies exactly that pattern and keeps its denial.
        expect(actions).toEqual(["allow", "deny"])
        const general = yield* agents.get("general")
        // A general `deny` for reading also covers `.env.example`, which the built-in rules allow
        // to `build` above.
        expect(evaluate("read", ".env.example", general!.permission).action).toBe("deny")
      }),
    )
  })
})
