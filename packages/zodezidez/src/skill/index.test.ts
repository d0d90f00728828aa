/*
 * Tests the skill service on real files, with the configuration, the downloads, the events and the
 * flags replaced. A test of the service lays out a project, hands its description to `run` and
 * asks the service what it found there; the list for the model is tested by itself at the end,
 * without files. The first test also writes to the home and to the download folder, and nothing
 * removes these files again. Later tests therefore look at their own folder or set rules instead
 * of expecting an exact list of everything.
 */
import { mkdirSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { Effect, Layer } from "effect"
import { describe, expect, onTestFinished, vi } from "vitest"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { type Files, folder } from "../testing/folder.ts"
import * as Discovery from "./discovery.ts"
import * as Skill from "./index.ts"

/**
 * What a test wants to differ from a bare project. `run` fills in the rest: the worktree is then
 * the directory itself, and there are no configuration folders, skill settings or flags.
 */
interface World {
  readonly directory: string
  readonly worktree?: string
  readonly configuration?: ReadonlyArray<string>
  readonly skills?: NonNullable<Config.Info["skills"]>
  readonly flags?: Partial<RuntimeFlags.Service["Service"]>
}

/** Runs a test with the skills of a project. `errors` holds what was announced to the user. */
const run = <A, E>(
  { directory, worktree = directory, configuration = [], skills = {}, flags = {} }: World,
  body: (skill: Skill.Interface, errors: ReadonlyArray<string>) => Effect.Effect<A, E>,
) => {
  const errors: Array<string> = []
  // Has just the two methods that the search calls. With Layer.mock, calling a method that isn't
  // given is a defect, so a new use of the configuration shows up here.
  const config = Layer.mock(Config.Service, {
    get: () => Effect.succeed({ skills }),
    directories: () => Effect.succeed(configuration),
  })
  // Keeps the message alone, whatever the event's type.
  const publish = (_: unknown, data: any) => Effect.sync(() => void errors.push(data.error.data.message))
  // The replaced download uses no network: it answers "published" with the folder of that name in
  // the download folder, which a test has to fill itself. The project reaches the service through
  // InstanceRef, not as an argument.
  return Effect.flatMap(Skill.Service, (skill) => body(skill, errors)).pipe(
    Effect.provide(
      LayerNode.compile(Skill.node, [
        [Config.node, config],
        [
          Discovery.node,
          Layer.mock(Discovery.Service, { pull: (url) => Effect.succeed([join(Discovery.folder, url)]) }),
        ],
        [EventV2Bridge.node, Layer.mock(EventV2Bridge.Service, { publish: publish as any })],
        [RuntimeFlags.node, Layer.succeed(RuntimeFlags.Service, flags as any)],
      ]),
    ),
    Effect.provideService(InstanceRef, { directory, worktree, project: {} } as InstanceContext),
  )
}

const skillFile = (name: string, description = "For tests") =>
  `---\nname: ${name}\ndescription: ${description}\n---\nDo it.\n`
const write = (root: string, files: Files) => {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
}

it.live("finds skills in all places, and lets later places override earlier ones", () => {
  // Most names tell where the file lies. "claude" is used twice, and the second file, in the
  // configuration folder, has another description to show which one wins.
  const worktree = folder({
    ".claude/skills/a/SKILL.md": skillFile("claude"),
    ".agents/skills/deep/er/SKILL.md": skillFile("agents"),
    "app/.agents/skills/b/SKILL.md": skillFile("nearer"),
    "app/tools/c/SKILL.md": skillFile("relative"),
    "app/.zodezidez/skill/d/SKILL.md": skillFile("claude", "overridden"),
  })
  // The instance is one level below the worktree, so the walk upwards passes "app" first and then
  // the root.
  const directory = join(worktree, "app")
  // "team" is found only because the settings name "~/team", whereas ".agents" in the home is
  // looked at without being named.
  write(Global.Path.home, { "team/e/SKILL.md": skillFile("team"), ".agents/skills/f/SKILL.md": skillFile("home") })
  vi.stubEnv("ZODEZIDEZ_SKILL_FOLDER", folder({ "g/SKILL.md": skillFile("given") }))
  onTestFinished(() => void vi.unstubAllEnvs())
  write(Discovery.folder, { "published/SKILL.md": skillFile("published") })
  const world = { directory, worktree, configuration: [join(directory, ".zodezidez")] }
  // There is no folder "missing". It must be passed over without ending the search.
  const skills = { paths: ["~/team", "tools", "missing"], urls: ["published"] }
  return Effect.gen(function* () {
    yield* run({ ...world, skills }, (skill) =>
      Effect.gen(function* () {
        const all = yield* skill.all()
        // "claude" keeps the fourth place although the file that won was found after "agents":
        // setting a key that a Map already has changes the value but not its position.
        const names = [
          "customize-zodezidez",
          "home",
          "nearer",
          "claude",
          "agents",
          "given",
          "team",
          "relative",
          "published",
        ]
        expect(all.map(({ name }) => name)).toEqual(names)
        expect(yield* skill.get("claude")).toEqual({
          name: "claude",
          description: "overridden",
          location: join(directory, ".zodezidez/skill/d/SKILL.md"),
          content: "Do it.\n",
        })
        // The slice takes off the built-in skill at the start and the published one at the end.
        expect(all.filter(Skill.isOwn).map(({ name }) => name)).toEqual(names.slice(1, -1))
        // The folder of the overridden file is still there, since the folders come from the files
        // found and not from the skills that remained.
        expect(yield* skill.dirs()).toContain(join(worktree, ".claude/skills/a"))
      }),
    )
    const flags = { disableClaudeCodeSkills: true }
    // Without configuration folders and with ".claude" turned off, neither file for "claude" is
    // found. The home and the environment variable are still in place, so "home" and "given" stay.
    const without = yield* run({ directory, worktree, flags }, (skill) => skill.all())
    expect(without.map(({ name }) => name)).toEqual(["customize-zodezidez", "home", "nearer", "agents", "given"])
  })
})

it.live("announces a file that can't be read, and passes over one that has no name", () => {
  // The open bracket makes the first header invalid YAML. The second is valid but has no name, and
  // the third takes the name of the built-in skill in order to replace it.
  const directory = folder({
    ".agents/skills/broken/SKILL.md": "---\nname: [\n---\n",
    ".agents/skills/nameless/SKILL.md": "---\ndescription: x\n---\n",
    ".agents/skills/fine/SKILL.md": skillFile("customize-zodezidez"),
  })
  const flags = { disableClaudeCodeSkills: true }
  return run({ directory, flags }, (skill, errors) =>
    Effect.gen(function* () {
      // Leaves out what earlier tests have put in the home.
      const own = (yield* skill.all()).filter(({ location }) => location.startsWith(directory))
      expect(own.map(({ name }) => name)).toEqual(["customize-zodezidez"])
      expect(errors).toEqual([expect.stringContaining("broken/SKILL.md: Failed to parse YAML frontmatter")])
      expect(yield* skill.dirs()).toContain(join(directory, ".agents/skills/nameless"))
      // Flip makes the failure the result, so that its message can be looked at. If `require`
      // found a skill, the test would fail here.
      const error = yield* Effect.flip(skill.require("nobody"))
      // The pattern is open at the end, because names from the home may follow.
      expect(error.message).toMatch(/^Skill "nobody" not found\. Available skills: customize-zodezidez/)
    }),
  )
})

it.live("offers an agent the skills that its rules don't deny", () => {
  const directory = folder({ ".agents/skills/b/SKILL.md": skillFile("b"), ".agents/skills/a/SKILL.md": skillFile("a") })
  const rule = (pattern: string, action: "allow" | "deny") => ({ permission: "skill", pattern, action })
  return run({ directory, flags: { disableClaudeCodeSkills: true } }, (skill) =>
    Effect.gen(function* () {
      // Both rules match "a" and the later one decides. All other skills, the built-in one too,
      // match only "*" and are denied.
      const agent = { permission: [rule("*", "deny"), rule("a", "allow")] }
      expect((yield* skill.available(agent)).map(({ name }) => name)).toEqual(["a"])
    }),
  )
})

describe("the list for the model", () => {
  const skill = (name: string, description?: string) => ({
    name,
    description,
    location: "/a & b/SKILL.md",
    content: "",
  })
  // Out of order and with one that has no description, so that sorting and leaving out both show.
  const skills = [skill("b", "B <x>"), skill("c"), skill("a", "A")]

  it("names the skills that say what they are for", () => {
    expect(Skill.fmt(skills, { verbose: false })).toBe("## Available Skills\n- **a**: A\n- **b**: B <x>")
    // The slice holds "b" and "c", of which "c" drops out for want of a description. The ampersand
    // in the location comes out escaped.
    expect(Skill.fmt(skills.slice(0, 2), { verbose: true })).toBe(`<available_skills>
  <skill>
    <name>b</name>
    <description>B <x></description>
    <location>/a &amp; b/SKILL.md</location>
  </skill>
</available_skills>`)
    expect(Skill.fmt([skill("c")], { verbose: true })).toBe("No skills are currently available.")
  })
})
