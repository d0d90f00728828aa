/*
 * Runs each tool on paths that lead through links and checks under which names it asks for
 * permission. The ask handler turns the first "read" or "edit" question into a failure whose
 * message is its patterns joined by spaces, so the refusal itself carries the names to compare.
 * Every case gets a fresh folder and runs twice: with the project opened directly, and through a
 * link to it.
 */
import { mkdirSync, symlinkSync } from "node:fs"
import { delimiter, dirname, join } from "node:path"
import { it } from "@effect/vitest"
import { rgPath } from "@vscode/ripgrep"
import { Effect } from "effect"
import { expect } from "vitest"
import { project } from "../../testing/file-tools.ts"
import { folder } from "../../testing/folder.ts"
import { ApplyPatchTool } from "../apply_patch.ts"
import { EditTool } from "../edit.ts"
import { GrepTool } from "../grep.ts"
import { ReadTool } from "../read.ts"
import type { ToolContext } from "../tool.ts"
import { WriteTool } from "../write.ts"

// The folder of the packaged ripgrep comes first, so a lookup by name finds that one before an
// installed one.
process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)

const patch = (...lines: ReadonlyArray<string>) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
})

/** A project with a link to a file that a rule may protect, and one to the folder that the project lies in. */
const linked = () => {
  const root = folder({ "project/.env": "KEY=1\n" })
  symlinkSync(".env", join(root, "project/notes.txt"))
  // The target counts from the link's own folder, so project/up is the root: up/project/.env is
  // the project's .env again, while up/new lies outside and is asked about as ../new too.
  symlinkSync("..", join(root, "project/up"))
  return root
}

const tools = { read: ReadTool, grep: GrepTool, edit: EditTool, write: WriteTool, apply_patch: ApplyPatchTool }

it.live.each<readonly [keyof typeof tools, object, ReadonlyArray<string>]>([
  ["read", { filePath: "notes.txt" }, ["notes.txt", ".env"]],
  ["read", { filePath: "up/project/.env" }, ["up/project/.env", ".env"]],
  ["read", { filePath: ".env" }, [".env"]],
  ["grep", { pattern: "KEY", path: "notes.txt" }, ["notes.txt", ".env"]],
  ["edit", { filePath: "notes.txt", oldString: "1", newString: "2" }, ["notes.txt", ".env"]],
  ["write", { filePath: "notes.txt", content: "" }, ["notes.txt", ".env"]],
  ["write", { filePath: "up/new", content: "" }, ["up/new", "../new"]],
  ["apply_patch", patch("*** Update File: notes.txt", "@@", "-KEY=1", "+KEY=2"), ["notes.txt", ".env"]],
  ["apply_patch", patch("*** Update File: notes.txt", "*** Move to: a"), ["notes.txt", ".env", "a"]],
  ["apply_patch", patch("*** Delete File: up/project/.env"), ["up/project/.env", ".env"]],
  // Only the link goes.
  ["apply_patch", patch("*** Delete File: notes.txt"), ["notes.txt"]],
])("%s %j is asked for by the names %j", ([name, args, expected]) => {
  const root = linked()
  mkdirSync(join(root, "home"))
  symlinkSync(join(root, "project"), join(root, "home/project"))
  // A project that lies behind a link itself is asked about in the same way.
  return Effect.forEach(["project", "home/project"], (directory) => {
    const { refusal } = project({ directory: join(root, directory) })
    // Other permissions pass, so that a path outside the project still gets as far as its read or
    // edit question.
    const ask: ToolContext["ask"] = ({ permission, patterns }) =>
      ["read", "edit"].includes(permission) ? Effect.fail(new Error(patterns.join(" "))) : Effect.void
    return Effect.map(refusal(tools[name] as typeof ReadTool, args, { ask }), (asked) =>
      expect(asked).toBe(expected.join(" ")),
    )
  })
})
