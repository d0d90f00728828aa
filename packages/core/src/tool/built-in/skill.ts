// The tool that loads the text of a skill into the conversation.
import { basename, dirname } from "node:path"
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Permission from "../../permission.ts"
import * as Skill from "../../skill.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"

/**
 * Applied after sorting and after skill files are dropped, so a folder with 25 other files shows
 * the first 10 paths in sorted order.
 */
const SAMPLED_FILES = 10

/**
 * Compares the whole base name, case included: "/a/SKILL.md" matches, "/a/skill.md" and
 * "/a/MY-SKILL.md" do not.
 */
const isSkillFile = (path: string) => basename(path) === "SKILL.md"

const block = ({ name, content }: Skill.Info, directory: string, files: ReadonlyArray<string>) =>
  [
    `<skill_content name="${name}">`,
    `# Skill: ${name}`,
    "",
    content.trim(),
    "",
    `Base directory for this skill: ${directory}`,
    "Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.",
    "Note: file list is sampled.",
    "",
    "<skill_files>",
    ...files.map((file) => `<file>${file}</file>`),
    "</skill_files>",
    "</skill_content>",
  ].join("\n")

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const skills = yield* Skill.Service
  const approval = yield* Approval.make

  return Tool.make({
    description:
      "Load a specialized skill when the task matches one of the available skills listed in the system context. The skill's instructions and resources (workflow guidance, references to scripts and files in its folder) are injected into the conversation. The name must match one of the listed skills.",
    input: Schema.Struct({
      name: Schema.String.annotate({ description: "The name of the skill from the available skills list" }),
    }),
    output: Schema.Struct({ name: Schema.String, directory: Schema.String, output: Schema.String }),
    // The model reads the finished block; name and directory stay in the structured output.
    toModelOutput: ({ output }) => Tool.text(output.output),
    reportsWrites: true,
    execute: ({ name }, context) =>
      Effect.gen(function* () {
        // An unknown name makes `find` give undefined, which becomes a failure here, so nobody is
        // asked to approve a skill that does not exist.
        const skill = yield* Effect.fromNullishOr((yield* skills.list()).find((each) => each.name === name))
        // Asked before the folder is searched, so a refusal ends the call with no files listed.
        // The skill's name is both what is asked for and what a saved approval covers.
        yield* approval.ask(context, { action: "skill", resources: [name], save: [name] })
        const directory = dirname(skill.location)
        // Any other skill file shares its folder with its neighbours.
        const found = isSkillFile(skill.location)
          ? yield* fs.glob("**/*", { cwd: directory, absolute: true, dot: true })
          : []
        // Drops the skill's own file, whose text the block already holds, and any SKILL.md deeper
        // in the folder. Sorting before the cut makes the sample independent of the order in which
        // the glob finds files.
        const files = found.filter((file) => !isSkillFile(file)).toSorted()
        return { name, directory, output: block(skill, directory, files.slice(0, SAMPLED_FILES)) }
      }).pipe(Tool.orFail(`Unable to load skill ${name}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/skill",
  layer: Tools.registered("skill", make),
  deps: [Tools.node, FSUtil.node, Skill.node, Permission.node],
})
