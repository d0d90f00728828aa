import { dirname, join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect, Layer } from "effect"
import { expect } from "vitest"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as MCP from "../mcp/index.ts"
import * as Discovery from "../skill/discovery.ts"
import * as Skill from "../skill/index.ts"
import * as Command from "./index.ts"

interface World {
  readonly command?: NonNullable<Config.Info["command"]>
  readonly mcp?: Partial<MCP.Interface>
  readonly skills?: ReadonlyArray<Skill.Info>
  readonly worktree?: string
}

const run = <A, E>(
  { command = {}, mcp = {}, skills = [], worktree = "/work" }: World,
  body: (commands: Command.Interface) => Effect.Effect<A, E>,
) =>
  Effect.flatMap(Command.Service, body).pipe(
    Effect.provide(
      LayerNode.compile(Command.node, [
        [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ command }) })],
        [MCP.node, Layer.mock(MCP.Service, { prompts: () => Effect.succeed({}), ...mcp })],
        [Skill.node, Layer.mock(Skill.Service, { all: () => Effect.succeed(skills) })],
      ]),
    ),
    Effect.provideService(InstanceRef, { directory: "/work/app", worktree, project: {} } as InstanceContext),
  )

const skill = (name: string, location: string) => ({ name, location, content: `Use ${name}.`, description: name })

it.effect("the table holds the commands of all sources, of which only the user's own have live templates", () => {
  const skills = [
    skill("built-in", "<built-in>"),
    skill("own", "/work/skills/own/SKILL.md"),
    skill("downloaded", join(Discovery.folder, "downloaded/SKILL.md")),
    skill("fix", "/work/skills/fix/SKILL.md"),
  ]
  return run(
    { command: { fix: { template: "Fix $2, $1, $10, $2 and $ARGUMENTS" }, review: { template: "" } }, skills },
    (commands) =>
      Effect.gen(function* () {
        const all = yield* commands.list()
        expect(all.map(({ name, source, isLiteral }) => [name, source, isLiteral])).toEqual([
          ["init", "command", true],
          ["review", "command", false],
          ["fix", "command", false],
          ["built-in", "skill", true],
          ["own", "skill", false],
          ["downloaded", "skill", true],
        ])
        expect(all[1]).toMatchObject({ hints: [], subtask: undefined })
        expect(all[2]?.hints).toEqual(["$1", "$10", "$2", "$ARGUMENTS"])
        expect(all[3]?.template).toBe("Use built-in.")
        expect(all[4]?.template).toBe(`Use own.

Base directory for this skill: ${dirname(skills[1]!.location)}
Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory.`)
      }),
  )
})

it.effect.each<readonly [string, string]>([
  ["/work", "/work"],
  ["/", "/work/app"],
])("init in the worktree %s is about %s", ([worktree, project]) =>
  run({ worktree }, (commands) =>
    Effect.map(commands.get("init"), (init) => {
      expect(init?.template).toContain(`\`${project}\``)
      expect(init?.hints).toEqual(["$ARGUMENTS"])
    }),
  ),
)

it.effect("a prompt of an MCP server is fetched each time, with placeholders for its arguments", () => {
  const asked: Array<unknown> = []
  const texts = ["Plan $1 by $2", "Plan again"]
  const prompt = { name: "make plan", client: "my server", arguments: [{ name: "what" }, { name: "when" }] }
  const mcp: Partial<MCP.Interface> = {
    prompts: () => Effect.succeed({ "my_server:make_plan": prompt }),
    getPrompt: (...args) =>
      Effect.sync(() => {
        asked.push(args)
        const content = [
          { type: "text" as const, text: texts.shift()! },
          { type: "image" as const, data: "", mimeType: "" },
        ]
        return { messages: content.map((each) => ({ role: "user" as const, content: each })) }
      }),
  }
  return run({ mcp }, (commands) =>
    Effect.gen(function* () {
      const command = yield* commands.get("my_server:make_plan")
      expect(command).toMatchObject({ source: "mcp", template: "", hints: ["$1", "$2"], isLiteral: true })
      expect([yield* command!.prompt, yield* command!.prompt]).toEqual(["Plan $1 by $2\n", "Plan again\n"])
      expect(asked[0]).toEqual(["my server", "make plan", { what: "$1", when: "$2" }])
    }),
  )
})
