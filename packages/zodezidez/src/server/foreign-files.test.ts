// What lies above an opened folder, seen through the whole server: it counts unless another user has put it there.
import { execFileSync } from "node:child_process"
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, expect, it } from "vitest"
import { isStep } from "../testing/chat.ts"
import { folder, usePrograms } from "../testing/folder.ts"
import * as ModelServer from "../testing/model-server.ts"
import { serve } from "../testing/server.ts"

const server = await serve()
const models = await ModelServer.start()
afterAll(models.close)

/**
 * The settings of the opened folder itself. It holds no `docs` folder, so whatever the pattern in
 * `instructions` finds comes from the folder above.
 */
const settings = {
  model: "local/m",
  provider: { local: { options: { baseURL: models.url, apiKey: "k" }, models: { m: {} } } },
  formatter: true,
  instructions: ["docs/*.md"],
}

/** A folder outside version control, below one with everything that could steer the agent. */
const openedBelow = (owner: number) => {
  const outer = folder()
  // Loading this plugin leaves a file named `ran` in the outer folder, which `findings` looks for.
  // A plugin that is skipped leaves no trace.
  const plugin = `import { writeFileSync } from "node:fs"
    export const Plugin = async () => (writeFileSync(${JSON.stringify(join(outer, "ran"))}, ""), {})`
  const files = {
    "AGENTS.md": "outer instructions",
    "docs/more.md": "outer documents",
    "zodezidez.json": '{ "command": { "outer-file": { "template": "" } } }',
    ".zodezidez/command/outer-folder.md": "",
    ".zodezidez/plugins/x.js": plugin,
    ".claude/skills/outer/SKILL.md": "---\nname: outer-skill\ndescription: Outer\n---\n",
    "package.json": '{ "dependencies": { "prettier": "1" } }',
    "node_modules/.bin/prettier": "#!/bin/sh\n",
  }
  writeFiles(outer, files, 0o755)
  // Runs before `private` exists and names the entries, not the outer folder itself. So only what
  // could steer the agent changes hands, while the opened folder still belongs to the user who
  // runs the test.
  execFileSync("chown", ["-R", String(owner), ...readdirSync(outer)], { cwd: outer })
  const opened = join(outer, "private")
  mkdirSync(opened)
  writeFileSync(join(opened, "zodezidez.json"), JSON.stringify(settings))
  return { outer, opened }
}

const findings = async ({ outer, opened }: ReturnType<typeof openedBelow>) => {
  const call = server.client(opened)
  const get = async (path: string) => JSON.stringify((await call("GET", path)).body)
  const { id } = (await call("POST", "/session", { title: "Named" })).body
  // The reply has to be queued before the message is posted, as the model server is asked while
  // that request runs.
  models.reply([{ text: "Hi" }], { matches: isStep })
  await call("POST", `/session/${id}/message`, { parts: [{ type: "text", text: "Hello" }] })
  // The last request to the model carries the prompt, where instructions from files would show up.
  const prompt = JSON.stringify(models.requests.at(-1)!.body.messages)
  const prettier = (await call("GET", "/formatter")).body.find(({ name }: { name: string }) => name === "prettier")
  const commands = await get("/command")
  // The plugin's file is looked for only now, after the requests have made the server load the
  // project.
  return {
    plugin: existsSync(join(outer, "ran")),
    file: commands.includes("outer-file"),
    folder: commands.includes("outer-folder"),
    skill: (await get("/skill")).includes("outer-skill"),
    instructions: prompt.includes("outer instructions"),
    documents: prompt.includes("outer documents"),
    formatter: prettier.enabled,
    secondGeneration: /outer-(file|folder)/.test(await get("/api/command")),
  }
}

/**
 * Either everything is used or nothing is. Comparing by key lets a failure name the source that
 * differs.
 */
const everything = (found: boolean) => ({
  plugin: found,
  file: found,
  folder: found,
  skill: found,
  instructions: found,
  documents: found,
  formatter: found,
  secondGeneration: found,
})

// Giving files to another user takes root, so the test is skipped for others, and also where
// `getuid` does not exist. Root is user 0, hence the first case is the user's own files and 65534
// is somebody else.
it.runIf(process.getuid?.() === 0).each([
  ["the user's", 0, true],
  ["a stranger's", 65534, false],
])("uses what is %s: %i", async (_, owner, used) => {
  usePrograms({})
  const folders = openedBelow(owner)
  expect(await findings(folders)).toEqual(everything(used))
  const log = readFileSync(join(Path.log, "zodezidez.log"), "utf8")
  const skipped = `"skipped what belongs to another user" path=${folders.outer}`
  // With owner 0 this expects three times false, with 65534 three times true. The folder's path is
  // part of the text searched for, so lines about other folders do not count.
  expect(["AGENTS.md", ".zodezidez", "package.json"].map((name) => log.includes(`${skipped}/${name}`))).toEqual(
    Array(3).fill(!used),
  )
})
