import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { expect, it } from "vitest"
import { folder } from "../testing/folder.ts"
import * as ConfigPlugin from "./plugin.ts"

const directory = folder({
  "plugin/one.ts": "",
  "plugins/.two.js": "",
  "plugins/three.mjs": "",
  "plugins/deep/four.ts": "",
  "whole/index.ts": "",
})
const url = (path: string) => pathToFileURL(join(directory, path)).href

it("lists the plugin files of a configuration directory", async () => {
  expect((await ConfigPlugin.load(directory)).toSorted()).toEqual([url("plugin/one.ts"), url("plugins/.two.js")])
})

it.each([
  ["prettier@3", "prettier@3"],
  ["./plugin/one.ts", url("plugin/one.ts")],
  ["./whole", url("whole/index.ts")],
  ["./plugins", url("plugins")],
])("resolves %j against its file as %j", async (spec, expected) => {
  const file = join(directory, "zodezidez.json")
  expect(await ConfigPlugin.resolvePluginSpec(spec, file)).toBe(expected)
  expect(await ConfigPlugin.resolvePluginSpec([spec, { a: 1 }], file)).toEqual([expected, { a: 1 }])
})

it("keeps the last origin of a plugin at its place", () => {
  const global = { source: "global", scope: "global" } as const
  const local = { source: "project", scope: "local" } as const
  const last = { spec: ["foo@2", { a: 1 }], ...local } as const
  const file = { spec: "file:///foo.ts", ...local }
  expect(ConfigPlugin.deduplicatePluginOrigins([{ spec: "foo@1", ...global }, file, last])).toEqual([file, last])
})
