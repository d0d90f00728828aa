/*
 * Checks which prompt a model gets and what the system prompt says about the environment, the
 * skills and the MCP servers. The family cases call plain functions. The others go through `run`,
 * which builds the real prompt service around mocked skills and servers and a made-up instance,
 * then hands it to the test's body. Permission rules go in with each call, so one built service
 * can answer for several rule sets.
 */
import { it } from "@effect/vitest"
import * as AppNodeBuilder from "@zodezidez/core/effect/app-node-builder"
import { Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as MCP from "../mcp/index.ts"
import * as Skill from "../skill/index.ts"
import { model } from "../testing/provider.ts"
import * as SystemPrompt from "./system.ts"
import { family } from "./system-family.ts"

// Several names fit more than one family, and the order of the checks decides: gpt-4o is taken by
// "beast" before the general "gpt" check, and muse-spark-claude by "meta" before "claude". Case
// matters except for kimi and trinity, so GPT-5 falls to the default, as does gemini without its
// hyphen.
it.each([
  ["beast", ["gpt-4o", "gpt-4.1", "o1-mini", "o3"]],
  ["codex", ["gpt-5.3-codex-spark"]],
  ["gpt", ["gpt-5", "openai.gpt-oss-safeguard-120b"]],
  ["gemini", ["gemini-3-pro"]],
  ["anthropic", ["claude-sonnet-4", "claude-haiku"]],
  ["kimi", ["kimi-k2-thinking", "KIMI-K2"]],
  ["trinity", ["arcee/Trinity-Large"]],
  ["meta", ["muse-spark-claude"]],
  ["default", ["codex-max", "o4-mini", "gemini", "GPT-5", "Claude-Haiku"]],
])("the family %s serves %j", (name, ids) => {
  expect(ids.map(family)).toEqual(ids.map(() => name))
  const [text = ""] = SystemPrompt.provider(model(ids[0]!))
  expect(text).toMatch(/^You are Zodez ?Idez,/)
})

/**
 * What a test may vary; `run` fills in whatever is left out.
 */
interface World {
  readonly instance?: Partial<InstanceContext>
  readonly skills?: ReadonlyArray<Skill.Info>
  readonly servers?: ReadonlyArray<MCP.Instructions>
}

/**
 * The instance is provided outside the built layer, so it is there for the build as well as for
 * the calls in `body`. Fields in `instance` replace the defaults whole, `project` included.
 */
const run = <A, E>(
  { instance = {}, skills = [], servers = [] }: World,
  body: (prompt: SystemPrompt.Interface) => Effect.Effect<A, E>,
) =>
  Effect.flatMap(SystemPrompt.Service, body).pipe(
    Effect.provide(
      AppNodeBuilder.build(SystemPrompt.node, [
        [Skill.node, Layer.mock(Skill.Service, { available: () => Effect.succeed(skills) })],
        [MCP.node, Layer.mock(MCP.Service, { instructions: () => Effect.succeed(servers) })],
      ]),
    ),
    Effect.provideService(InstanceRef, {
      directory: "/a/b",
      worktree: "/",
      project: {},
      ...instance,
    } as InstanceContext),
  )

/**
 * Without a pattern, the rule covers everything under the permission.
 */
const rule = (permission: string, action: "allow" | "deny", pattern = "*") => ({ permission, pattern, action })

it.effect("the environment tells the model, the directory and the day", () =>
  run({ instance: { worktree: "/a", project: { vcs: "git" } as InstanceContext["project"] } }, (prompt) =>
    Effect.map(prompt.environment(model("claude-sonnet-4-5", { id: "sonnet", providerID: "anthropic" })), (texts) => {
      // A second text would appear if there were references with a description.
      expect(texts).toHaveLength(1)
      // The gap skips the fixed sentence between the model's name and the block.
      const [first, , ...lines] = texts[0]!.split("\n")
      const name = "You are powered by the model named claude-sonnet-4-5."
      expect(first).toBe(`${name} The exact model ID is anthropic/claude-sonnet-4-5`)
      expect(lines).toEqual([
        "<env>",
        "  Working directory: /a/b",
        "  Workspace root folder: /a",
        "  Is directory a git repo: yes",
        `  Platform: ${process.platform}`,
        expect.stringMatching(/^ {2}Today's date: [A-Z][a-z]{2} [A-Z][a-z]{2} \d\d \d{4}$/),
        "</env>",
      ])
    }),
  ),
)

describe("the skills", () => {
  const skills = [{ name: "review", description: "For reviews", location: "/s/SKILL.md", content: "" }]
  // The mock offers the skill whatever the rules are, so the cases test whether the skill tool as
  // a whole is disabled. A later allow for one skill is enough to bring the text back.
  it.effect.each([
    [[rule("skill", "deny")], undefined],
    [[rule("skill", "deny"), rule("skill", "allow", "review")], "<name>review</name>"],
    [[], "<name>review</name>"],
  ] as const)("under the rules %j: %s", ([permission, expected]) =>
    run({ skills }, (prompt) =>
      Effect.map(prompt.skills({ permission }), (text) =>
        expected === undefined ? expect(text).toBeUndefined() : expect(text).toContain(expected),
      ),
    ),
  )
})

it.effect("the words of MCP servers are there as long as one of their tools is", () => {
  // One server keeps some of its tools, one loses all of them, and one has none to lose.
  const servers = [
    { name: "docs", instructions: "Search first.\nThen read.", tools: ["docs_search", "docs_read"] },
    { name: "hidden", instructions: "x", tools: ["hidden_a", "hidden_b"] },
    { name: "bare", instructions: "y", tools: [] },
  ]
  return run({ servers }, (prompt) =>
    Effect.gen(function* () {
      // One of the two docs tools is denied, and 1 is less than 2, so its words stay. Both hidden
      // tools match the wildcard, and 2 is not less than 2, so that server goes.
      const agent = { permission: [rule("docs_search", "deny"), rule("hidden_*", "deny")] }
      expect(yield* prompt.mcp(agent)).toBe(`<mcp_instructions>
  <server name="docs">
    Search first.
    Then read.
  </server>
  <server name="bare">
    y
  </server>
</mcp_instructions>`)
      // The session's rule joins the agent's and takes away the second docs tool too. The bare
      // server remains, so there is still a text to look into.
      expect(yield* prompt.mcp(agent, [rule("docs_*", "deny")])).not.toContain("docs")
    }),
  )
})
