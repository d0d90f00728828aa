/*
 * Covers the way from a markdown file to an agent, mode or command: naming by path, finding
 * references in the text, and loading whole directories. The first tests call the pure helpers
 * with plain strings. The loader tests write real folders and also pin which faults are passed
 * over and which stop the loading.
 */
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { folder } from "../testing/folder.ts"
import * as AgentLoader from "./agent.ts"
import * as CommandLoader from "./command.ts"
import { configEntryNameFromPath } from "./entry-name.ts"
import * as Markdown from "./markdown.ts"

// Backslashes are treated as slashes, and only the last extension goes, so `deploy.prod.md` keeps
// `.prod`. `.hidden` has no extension to lose. A path without a known prefix falls back to its
// base name.
it.each([
  ["agents/review/strict.md", "review/strict"],
  ["agent\\review.md", "review"],
  ["agents/deploy.prod.md", "deploy.prod"],
  ["agents/.hidden", ".hidden"],
  ["other/x.md", "x"],
])("calls %s %s", (path, name) => {
  expect(configEntryNameFromPath(path, ["agent/", "agents/"])).toBe(name)
})

it.each([
  ["see @README.md, then @docs/a.md.", ["README.md", "docs/a.md"]],
  ["@../lib/util.md @./x @~/notes.md", ["../lib/util.md", "./x", "~/notes.md"]],
  ["(@x) a@b.c `@y` @a,b @ ", ["x)", "a", ""]],
])("finds the files of %j", (template, paths) => {
  expect(Markdown.files(template).map((match) => match[1])).toEqual(paths)
})

// Without the exclamation mark `ls` is no command, and an empty pair of backticks has nothing to
// match. A command may span lines.
it("finds inline shell commands", () => {
  expect(Markdown.shell("!`git status` `ls` !`` !`a\nb`").map((match) => match[1])).toEqual(["git status", "a\nb"])
})

describe("loaders", () => {
  it("name entries after their files and take the text as the prompt", async () => {
    // The body is spread last and so replaces `prompt: lost`, while `name: y` replaces the name
    // from the path. `broken.md` has unreadable settings and is left out.
    const root = folder({
      "agents/review/strict.md": "---\nsteps: 3\nprompt: lost\n---\n\n Look closely \n",
      "agent/x.md": "---\nname: y\n---\nBody",
      "agents/broken.md": "---\na: [\n---\n",
      "mode/plan.md": "---\nmode: subagent\n---\nPlan",
      "modes/bad.md": "---\ncolor: purple\n---\n",
      "commands/git/commit.md": "---\nsubtask: true\nother: 1\n---\nCommit @x",
      "command/empty.md": "",
    })
    const agents = await AgentLoader.load(root)
    expect(Object.keys(agents).toSorted()).toEqual(["review/strict", "y"])
    expect(agents["review/strict"]).toMatchObject({ name: "review/strict", steps: 3, prompt: "Look closely" })
    // The mode is forced to primary although the file says subagent.
    expect(await AgentLoader.loadMode(root)).toMatchObject({ plan: { mode: "primary", prompt: "Plan" } })
    // A mode with an invalid value is dropped, whereas an agent with the same fault makes `load`
    // reject.
    expect(Object.keys(await AgentLoader.loadMode(root))).toEqual(["plan"])
    expect(await CommandLoader.load(root)).toEqual({
      empty: { template: "" },
      "git/commit": { template: "Commit @x", subtask: true },
    })
  })

  it("stop at an invalid agent or command and name its file", async () => {
    const root = folder({
      "agent/bad.md": "---\ncolor: purple\n---\n",
      "command/bad.md": "---\nsubtask: maybe\n---\n",
    })
    // The list must hold exactly two issues, but only the path of the first is checked.
    await expect(AgentLoader.load(root)).rejects.toMatchObject({
      name: "ConfigInvalidError",
      data: { path: join(root, "agent", "bad.md"), issues: [{ path: ["color"] }, {}] },
    })
    await expect(CommandLoader.load(root)).rejects.toMatchObject({
      name: "ConfigInvalidError",
      data: { path: join(root, "command", "bad.md"), message: expect.stringContaining("subtask") },
    })
  })
})

it("says which file has unreadable settings", async () => {
  const path = join(folder({ "a.md": "---\na: [\n---\n" }), "a.md")
  await expect(Markdown.parse(path)).rejects.toMatchObject({
    name: "ConfigFrontmatterError",
    data: { path, message: expect.stringMatching(/: Failed to parse YAML frontmatter: ./) },
  })
})
