// The tool with which the model loads a skill: its instructions, and a sample of the files that lie beside them.
import { readFileSync } from "node:fs"
import { join, resolve } from "node:path"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import { Effect, Schema } from "effect"
import * as Skill from "../skill/index.ts"
import * as Tool from "./tool.ts"

const Parameters = Schema.Struct({
  name: Schema.String.annotate({ description: "The name of the skill from available_skills" }),
})

/**
 * The search itself stops at this limit, so a large folder is not listed in full first.
 */
const sampleSize = 10

export const SkillTool = Tool.define(
  "skill",
  Effect.gen(function* () {
    const skills = yield* Skill.Service
    const ripgrep = yield* Ripgrep.Service

    const sample = Effect.fnUntraced(function* (directory: string, signal: AbortSignal) {
      // The pattern leaves out SKILL.md at any depth, so neither the instructions just given nor
      // those of a nested skill take up a place in the sample. Files in hidden folders count, and
      // links are not followed.
      const search = { cwd: directory, pattern: "!**/SKILL.md", hidden: true, follow: false, limit: sampleSize, signal }
      const files = yield* ripgrep.find(search)
      return files.map(({ path }) => `<file>${resolve(directory, path)}</file>`)
    })

    const execute = Effect.fn("SkillTool.execute")(function* (
      { name }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // The lookup comes before the question, so a name for which it fails never bothers the user.
      const skill = yield* skills.require(name)
      yield* context.ask({ permission: "skill", patterns: [name], always: [name], metadata: {} })

      // Undefined for a skill that lies in no folder, such as a built-in one. Then nothing is
      // searched, the lines about the base directory are left out, and the file list is a single
      // empty line.
      const directory = Skill.directoryOf(skill)
      const files = directory === undefined ? [] : yield* sample(directory, context.abort)
      const place = [
        `Base directory for this skill: ${directory}`,
        "Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.",
      ]
      const output = [
        `<skill_content name="${name}">`,
        `# Skill: ${name}`,
        "",
        skill.content.trim(),
        "",
        ...(directory === undefined ? [] : place),
        "Note: file list is sampled.",
        "",
        "<skill_files>",
        files.join("\n"),
        "</skill_files>",
        "</skill_content>",
      ]
      // Spreading false adds nothing, so without a folder the metadata has no "dir" key at all.
      return {
        title: `Loaded skill: ${name}`,
        output: output.join("\n"),
        metadata: { name, ...(directory !== undefined && { dir: directory }) },
      }
    })

    return {
      description: readFileSync(join(import.meta.dirname, "skill.txt"), "utf8"),
      parameters: Parameters,
      execute,
    }
  }),
)
