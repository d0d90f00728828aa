/*
 * Runs the config service against real temporary folders and feeds single texts to its parser. For
 * the folders, a helper compiles the service's node with a location put in and returns the
 * entries, whose order is then compared. The table covers which texts `read` accepts, in the form
 * of either generation, and which it refuses as a whole.
 */
import { join } from "node:path"
import { Effect, Result } from "effect"
import { expect, it } from "vitest"
import * as Config from "./config.ts"
import * as LayerNode from "./effect/layer-node.ts"
import { Path } from "./global.ts"
import { temporaryFolder, writeFiles } from "./testing/git-repository.ts"
import { locationAt } from "./testing/location.ts"

/**
 * `project` is where the search upwards stops. Files have to be written before the call, as the
 * service reads them while it is built.
 */
const entriesOf = (directory: string, project = directory) =>
  Config.Service.use((config) => config.entries()).pipe(
    Effect.provide(LayerNode.compile(Config.node, [locationAt(directory, { project })])),
    Effect.runPromise,
  )

/**
 * The shell's name serves as a label that tells the documents apart.
 */
const shell = (name: string) => JSON.stringify({ shell: name })

it("lists documents and directories from the outermost to the innermost", async () => {
  writeFiles(Path.config, { "zodezidez.json": shell("global") })
  // The broken file must cost only itself, not its neighbour. The inner `.zodezidez` holds no
  // settings, so it yields a directory without a document.
  const root = temporaryFolder({
    "repo/zodezidez.jsonc": `// comment\n${shell("root c")}`,
    "repo/.zodezidez/zodezidez.json": shell("root dir"),
    "repo/app/zodezidez.json": shell("app"),
    "repo/app/zodezidez.jsonc": "{ broken",
    "repo/app/.zodezidez/agent/x.md": "",
    "zodezidez.json": shell("outside the project"),
  })
  const repo = join(root, "repo")
  const entries = await entriesOf(join(repo, "app"), repo)
  expect(entries.map((entry) => (entry.type === "document" ? entry.info.shell : entry.path))).toEqual([
    "global",
    Path.config,
    "root c",
    "app",
    "root dir",
    join(repo, ".zodezidez"),
    join(repo, "app", ".zodezidez"),
  ])
  // "root dir" beats "app" although it lies further out, because directories come after all plain
  // files.
  expect(Config.latest(entries, "shell")).toBe("root dir")
  expect(Config.latest(entries, "watcher")).toBeUndefined()
  // Started in the global directory, the search for project files is skipped, so its entries
  // appear once and not twice.
  expect((await entriesOf(Path.config)).map(({ path }) => path)).toEqual([
    join(Path.config, "zodezidez.json"),
    Path.config,
  ])
})

// Undefined stands for a refusal. An unknown key is merely dropped, but one invalid value refuses
// the whole text, even with a valid `watcher` beside it.
it.each([
  ['{"shell": "fish", "unknown": 1,}', { shell: "fish" }],
  ['{"attachments": {"image": {"max_width": 5}}}', { attachments: { image: { max_width: 5 } } }],
  ['{"attachment": {"image": {"max_width": 5}}}', { attachments: { image: { max_width: 5 } } }],
  // The first generation has no key of this name.
  ['{"agent": {}, "attachments": {"image": {}}, "watcher": {"ignore": ["x"]}}', { watcher: { ignore: ["x"] } }],
  ['{"shell": "{env:SHELL}"}', { shell: "{env:SHELL}" }],
  ['{"shell": 1, "watcher": {}}', undefined],
  ['{"attachments": {"image": {"max_width": 0}}}', undefined],
  ["[]", undefined],
  ["", undefined],
])("%s", (text, info) => {
  expect(Result.getOrUndefined(Config.read(text))).toEqual(info)
})
