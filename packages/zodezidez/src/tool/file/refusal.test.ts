// Each file tool asks before it touches anything outside the project.
import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { project } from "../../testing/file-tools.ts"
import { folder } from "../../testing/folder.ts"
import { ApplyPatchTool } from "../apply_patch.ts"
import { EditTool } from "../edit.ts"
import { GlobTool } from "../glob.ts"
import { GrepTool } from "../grep.ts"
import { ReadTool } from "../read.ts"
import * as Tool from "../tool.ts"
import { WriteTool } from "../write.ts"

/**
 * The removed line is the one that a.txt holds, so the patch would apply if nobody refused.
 */
const patch = (file: string) => `*** Begin Patch\n*** Update File: ${file}\n@@\n-secret\n+changed\n*** End Patch`

it.live.each([
  { tool: ReadTool, args: (filePath: string) => ({ filePath }) },
  { tool: WriteTool, args: (filePath: string) => ({ filePath, content: "changed" }) },
  { tool: EditTool, args: (filePath: string) => ({ filePath, oldString: "secret", newString: "changed" }) },
  { tool: ApplyPatchTool, args: (file: string) => ({ patchText: patch(file) }) },
  { tool: GlobTool, args: (file: string) => ({ pattern: "*", path: join(file, "..") }) },
  { tool: GrepTool, args: (path: string) => ({ pattern: "secret", path }) },
])("$tool.id fails when the user refuses a folder outside", ({ tool, args }) =>
  Effect.gen(function* () {
    const outside = folder({ "a.txt": "secret\n" })
    const file = join(outside, "a.txt")
    // Gathers what could reach the user before the refusal: each metadata update and the diff of
    // each question. A diff made too early would give away the outside file's text.
    const shown: Array<unknown> = []
    const context: Partial<Tool.ToolContext> = {
      metadata: (update) => Effect.sync(() => void shown.push(update)),
      ask: ({ permission, patterns, metadata }) => {
        shown.push(metadata.diff)
        // Only the question about the outside folder fails, so a tool that asks for something else
        // first still has to come to this one. A list of one pattern prints as the bare pattern.
        return permission === "external_directory" ? Tool.fail(`Refused ${patterns}`) : Effect.void
      },
    }
    expect(yield* project().refusal(tool as typeof ReadTool, args(file), context)).toBe(`Refused ${outside}/*`)
    expect(JSON.stringify(shown)).not.toContain("secret")
    // The folder still has its one file with the old text: nothing was written, created or removed
    // before the answer.
    expect([readdirSync(outside), readFileSync(file, "utf8")]).toEqual([["a.txt"], "secret\n"])
  }),
)
