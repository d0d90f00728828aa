/*
 * Loads skills through the real tool and compares the whole text that the model would get. The
 * skill service is a mock whose lookup returns the given skill whatever the name, while ripgrep
 * really searches a folder made for the test. One case has a folder with more files than the
 * sample takes, the other a built-in skill that has none.
 */
import { delimiter, dirname, join } from "node:path"
import { it } from "@effect/vitest"
import { rgPath } from "@vscode/ripgrep"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import { Effect, Layer } from "effect"
import { expect } from "vitest"
import * as Skill from "../skill/index.ts"
import { folder } from "../testing/folder.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import { SkillTool } from "./skill.ts"
import { init, type PermissionRequest } from "./tool.ts"

// Must run before a search starts. The folder of the packaged binary comes first, so that it wins
// over another rg on the path.
process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)

const load = (skill: Skill.Info, asked?: Array<PermissionRequest>) =>
  Effect.flatMap(Effect.flatMap(SkillTool, init), (tool) =>
    tool.execute({ name: skill.name }, toolContext({}, asked)),
  ).pipe(
    Effect.provide(toolServices),
    Effect.provide(Layer.mock(Skill.Service, { require: () => Effect.succeed(skill) })),
    Effect.provide(LayerNode.compile(Ripgrep.node)),
  )

it.live("gives the instructions, their folder and some of the files in it", () => {
  // Twelve files exceed the sample of ten, and their folder is hidden, so they turn up only if
  // hidden files are searched.
  const others = Array.from({ length: 12 }, (_, index) => [`.data/${index}.txt`, ""])
  const directory = folder({ "SKILL.md": "", "sub/SKILL.md": "", ...Object.fromEntries(others) })
  const skill = { name: "review", location: join(directory, "SKILL.md"), content: "\n\nLook closely.\n" }
  const asked: Array<PermissionRequest> = []
  return Effect.gen(function* () {
    const { title, output, metadata } = yield* load(skill, asked)
    expect([title, metadata]).toEqual(["Loaded skill: review", expect.objectContaining({ dir: directory })])
    // The lookahead keeps each tag with its piece. The last piece also holds the closing tags,
    // hence only beginnings are compared below.
    const [text, ...files] = output.split(/\n(?=<file>)/)
    expect(text).toBe(`<skill_content name="review">
# Skill: review

Look closely.

Base directory for this skill: ${directory}
Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.
Note: file list is sampled.

<skill_files>`)
    expect(files).toHaveLength(10)
    expect(files.every((file) => file.startsWith(`<file>${directory}/.data/`))).toBe(true)
    expect(asked).toEqual([{ permission: "skill", patterns: ["review"], always: ["review"], metadata: {} }])
  })
})

it.live("gives a built-in skill without a folder", () =>
  Effect.map(load({ name: "own", location: "<built-in>", content: "Text" }), ({ output }) =>
    expect(output).toBe(`<skill_content name="own">
# Skill: own

Text

Note: file list is sampled.

<skill_files>

</skill_files>
</skill_content>`),
  ),
)
