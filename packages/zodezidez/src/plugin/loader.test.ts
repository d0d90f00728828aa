import { execFileSync } from "node:child_process"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { type Files, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { beforeEach, expect, it } from "vitest"
import * as PluginLoader from "./loader.ts"

let root: string
beforeEach(() => {
  root = temporaryFolder()
})

const write = (files: Files) => writeFiles(root, files)
const origins = (...names: ReadonlyArray<string>) =>
  names.map((name) => ({ spec: join(root, name), source: "config", scope: "local" as const }))

/** A report that writes down what it is told. */
const recorder = () => {
  const calls: Array<ReadonlyArray<unknown>> = []
  const report: PluginLoader.Report = {
    start: ({ plan }, retry) => calls.push(["start", plan.spec.slice(root.length + 1), retry]),
    missing: (_, retry, message) => calls.push(["missing", retry, message]),
    error: (_, retry, stage, error, resolved) => calls.push([stage, retry, (error as Error).message, resolved?.entry]),
  }
  return { calls, report }
}

it("reports each failure with its stage, and keeps the order of the rest", async () => {
  write({
    "slow.js": "await new Promise((resolve) => setTimeout(resolve, 20)); export const name = 'slow'",
    "fast.js": "export const name = 'fast'",
    "throws.js": "throw new Error('boom')",
    "nothing.js": "",
    "escape/package.json": `{ "main": "../fast.js" }`,
    "page/package.json": `{ "exports": { "./tui": "./page.js" } }`,
  })
  const { calls, report } = recorder()
  const names = ["slow.js", "zodezidez-chatgpt-login.js", "throws.js", "nothing.js", "escape", "page", "fast.js"]
  const loaded = await PluginLoader.loadExternal({ items: origins(...names), kind: "server", report })

  expect(loaded.map(({ mod }) => mod.name)).toEqual(["slow", "fast"])
  const url = (name: string) => pathToFileURL(join(root, name)).href
  expect(calls.filter(([stage]) => stage !== "start")).toEqual(
    expect.arrayContaining([
      ["load", false, "boom", url("throws.js")],
      ["load", false, `Plugin ${join(root, "nothing.js")} module is empty`, url("nothing.js")],
      ["entry", false, `Plugin ${join(root, "escape")} resolved server entry outside plugin directory`, undefined],
      ["missing", false, `Plugin ${join(root, "page")} does not expose a server entrypoint`],
    ]),
  )
  expect(calls).toHaveLength(names.length - 1 + 4)
})

it("tries a directory that was not complete once more, after waiting for all of them once", async () => {
  write({ "a/readme": "", "b/readme": "", "c.js": "export const name = 'c'" })
  const { calls, report } = recorder()
  let waits = 0
  const values = await PluginLoader.loadExternal({
    items: origins("a", "b", "c.js"),
    kind: "server",
    report,
    wait: async () => {
      waits++
      write({ "a/index.js": "export const name = 'a'" })
    },
    finish: ({ mod }, _, retry) => `${mod.name} ${retry}`,
  })
  expect(values).toEqual(["a true", "c false"])
  expect(waits).toBe(1)
  expect(calls.filter(([stage]) => stage === "install").map(([, retry]) => retry)).toEqual([false, false, true])
})

it("takes a value of the caller's for a plugin without an entry", async () => {
  write({ "page/package.json": `{ "exports": { "./tui": "./page.js" } }` })
  const missing = ({ spec }: PluginLoader.Missing) => spec
  const values = await PluginLoader.loadExternal({ items: origins("page"), kind: "server", missing })
  expect(values).toEqual([join(root, "page")])
})

it("loads the forms of modules and manifests that plugins come in", () => {
  write({
    "transpiled.cjs": "exports.__esModule = true; exports.default = () => {}",
    "function.cjs": "module.exports = () => {}",
    "object.cjs": "module.exports = { id: 'a', server() {} }",
    "named.cjs": "exports.one = () => {}",
    "typed.ts": "export const one: () => void = () => {}",
    "directory/package.json": "{}",
    "directory/index.js": "exports.one = () => {}",
    "ending/package.json": `{ "main": "lib/main" }`,
    "ending/lib/main.js": "exports.one = () => {}",
    "folder/package.json": `{ "main": "lib" }`,
    "folder/lib/index.js": "exports.one = () => {}",
  })
  const expected = {
    "transpiled.cjs": ["default"],
    "function.cjs": ["default"],
    "object.cjs": ["default"],
    "named.cjs": ["one"],
    "typed.ts": ["one"],
    directory: ["one"],
    ending: ["one"],
    folder: ["one"],
  }
  // The test runner has its own way to load modules.
  const script = `
    import { loadExternal } from ${JSON.stringify(new URL("loader.ts", import.meta.url).href)}
    const report = { error: (...details) => console.error(details) }
    const loaded = await loadExternal({ items: JSON.parse(process.argv[1]), kind: "server", report })
    console.log(JSON.stringify(loaded.map(({ mod }) => Object.keys(mod))))`
  const items = JSON.stringify(origins(...Object.keys(expected)))
  const output = execFileSync(process.execPath, ["--input-type=module", "-e", script, items], { encoding: "utf8" })
  expect(JSON.parse(output)).toEqual(Object.values(expected))
})
