/*
 * Follows a plugin from the text that names it to a usable module: source and version, the place
 * where it lies, the entry file, the fit with the running version, the module's shape and finally
 * its id. The cases work on real temporary folders, since links, manifests and index files decide
 * much of the outcome. One case installs a package from a registry that it starts itself. Most
 * cases are tables, where a row holds the input and the expected result.
 */
import { realpathSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import * as NpmRegistry from "@zodezidez/core/testing/npm-registry"
import { describe, expect, it } from "vitest"
import * as Shared from "./shared.ts"

/** A directory with these files; objects are written as JSON. */
const folder = (files: Readonly<Record<string, unknown>>) => {
  // Strings are written unchanged, which lets a case put broken text such as "no JSON" into a
  // manifest.
  const text = (content: unknown) => (typeof content === "string" ? content : JSON.stringify(content))
  return temporaryFolder(Object.fromEntries(Object.entries(files).map(([name, content]) => [name, text(content)])))
}
const url = (...path: ReadonlyArray<string>) => pathToFileURL(join(...(path as [string]))).href

it.each([
  ["prettier", "npm", "prettier", "latest"],
  ["prettier@3.1.0", "npm", "prettier", "3.1.0"],
  ["@scope/tool@^2", "npm", "@scope/tool", "^2"],
  ["npm:tool@^1", "npm", "tool", "^1"],
  ["npm:tool", "npm", "tool", "latest"],
  ["not a name", "npm", "not a name", ""],
  ["./my-plugin", "file", "./my-plugin", ""],
  ["C:\\plugins\\one.ts", "file", undefined, undefined],
  ["file:///plugins/one.ts", "file", undefined, undefined],
])("reads %j as a plugin from %s", (spec, source, pkg, version) => {
  expect(Shared.pluginSource(spec)).toBe(source)
  // Rows without a package name are checked for their source alone.
  if (pkg) expect(Shared.parsePluginSpecifier(spec)).toEqual({ pkg, version })
})

describe("resolvePluginTarget", () => {
  const manifest = { name: "plugin" }
  // A manifest makes the directory itself the target. Without one an index file is taken, and
  // index.ts wins although index.js is listed before it.
  it.each([
    { files: { "package.json": manifest, "index.ts": "" }, target: "" },
    { files: { "index.js": "", "index.ts": "" }, target: "index.ts" },
  ])("takes $target of a directory with $files", async ({ files, target }) => {
    const root = folder(files)
    expect(await Shared.resolvePluginTarget(root)).toBe(url(root, target).replace(/\/$/, ""))
  })

  it("refuses a directory with neither, and leaves a missing file to the import", async () => {
    const root = folder({ "other.ts": "" })
    await expect(Shared.resolvePluginTarget(root)).rejects.toThrow(
      `Plugin directory ${root} is missing package.json or index file`,
    )
    expect(await Shared.resolvePluginTarget(join(root, "gone.ts"))).toBe(url(root, "gone.ts"))
  })

  it("installs a package at its latest version", async () => {
    const registry = await NpmRegistry.start([{ name: "plugin", version: "1.2.0", manifest: { main: "main.js" } }])
    try {
      const target = await Shared.resolvePluginTarget("plugin")
      expect(target).toMatch(/packages[\\/]plugin@latest[\\/]node_modules[\\/]plugin$/)
      // The entry is expected below the real path, because links are resolved before the entry is
      // checked against its package.
      expect(await Shared.createPluginEntry("plugin", target, "server")).toMatchObject({
        source: "npm",
        pkg: { json: { version: "1.2.0" } },
        entry: url(realpathSync(target), "main.js"),
      })
    } finally {
      // Runs after a failed expectation too, so the registry doesn't stay open.
      await registry.close()
    }
  })
})

describe("createPluginEntry", () => {
  // The server entry offers two files to show that "import" goes before "default"; the other kind
  // shows a plain string.
  const exports = { "./server": { import: "./server.js", default: "./other.js" }, "./tui": "./tui.js" }
  const index = { "index.js": "" }

  // The rows follow the order of the search. Exports beat main, and main, trimmed, serves the
  // server kind only. With an exports object that names nothing, an npm package has no entry,
  // while a path plugin may still use its index file. A path plugin also survives an unreadable
  // manifest and is then its own entry.
  it.each([
    { spec: "npm", kind: "server", files: { "package.json": { exports, main: "main.js" } }, entry: "server.js" },
    { spec: "npm", kind: "tui", files: { "package.json": { exports } }, entry: "tui.js" },
    { spec: "npm", kind: "server", files: { "package.json": { exports: {}, main: " main.js " } }, entry: "main.js" },
    { spec: "npm", kind: "server", files: { "package.json": { exports: {} }, ...index }, entry: undefined },
    { spec: "./path", kind: "server", files: { "package.json": { exports: {} }, ...index }, entry: "index.js" },
    { spec: "./path", kind: "server", files: { "package.json": {}, ...index }, entry: "" },
    { spec: "./path", kind: "tui", files: { "package.json": { main: "main.js" }, ...index }, entry: "index.js" },
    { spec: "npm", kind: "tui", files: { "package.json": { main: "main.js" }, ...index }, entry: undefined },
    { spec: "./path", kind: "server", files: { "package.json": "no JSON" }, entry: "" },
  ] as const)("finds $entry for $kind of $spec with $files", async ({ spec, kind, files, entry }) => {
    const root = folder(files)
    const target = url(root)
    // Three outcomes are told apart: no entry at all, the target unchanged, or a file in the
    // folder.
    const expected = entry === undefined ? undefined : entry === "" ? target : url(root, entry)
    expect((await Shared.createPluginEntry(spec, target, kind)).entry).toBe(expected)
  })

  it("keeps the entry inside the package, links resolved", async () => {
    const outside = folder({ "main.js": "" })
    // By its text this path lies inside the package; only following the link shows that it leads
    // out.
    const manifest = { exports: { "./server": "./linked/main.js" } }
    const root = folder({ "package.json": manifest, "inner/main.js": "" })
    symlinkSync(outside, join(root, "linked"))
    await expect(Shared.createPluginEntry("npm", root, "server")).rejects.toThrow(
      "Plugin npm resolved server entry outside plugin directory",
    )
    // Here the package directory is itself a link. Directory and file are both resolved, so the
    // entry counts as inside, even though missing.js doesn't exist.
    const whole = join(folder({}), "whole")
    symlinkSync(folder({ "package.json": { main: "missing.js" } }), whole)
    expect((await Shared.createPluginEntry("npm", whole, "server")).entry).toBe(url(realpathSync(whole), "missing.js"))
  })
})

// 0.9.0 lies outside ^2.0.0 and "local" is no version, yet both pass, because the range isn't
// consulted for them.
it.each([
  ["1.4.0", "^2.0.0", false],
  ["2.1.0", "^2.0.0", true],
  ["0.9.0", "^2.0.0", true],
  ["local", "^2.0.0", true],
])("version %s runs a plugin for %s: %s", async (running, zodezidez, fits) => {
  const check = Shared.checkPluginCompatibility(folder({ "package.json": { engines: { zodezidez } } }), running)
  // A rejection here fails the test by itself, so the fitting case needs no expectation.
  if (fits) await check
  else await expect(check).rejects.toThrow(`Plugin requires zodezidez ${zodezidez} but running ${running}`)
})

describe("readV1Plugin", () => {
  const run = () => {}
  // A row with detected: false has no object with id, server or tui, so "detect" returns undefined
  // where "strict" throws. The other rows throw in both modes; the last is a sound tui plugin
  // asked for as a server.
  it.each([
    { plugin: { foo: 1 }, error: "must default export an object with server()", detected: false },
    { plugin: run, error: "must default export an object with server()", detected: false },
    { plugin: { server: 1 }, error: "has invalid server export" },
    { plugin: { server: run, tui: "x" }, error: "has invalid tui export" },
    { plugin: { server: run, tui: run }, error: "must default export either server() or tui(), not both" },
    { plugin: { id: "a", tui: run }, error: "must default export an object with server()" },
  ])("refuses $plugin", ({ plugin, error, detected = true }) => {
    // Returns a function, so that expect makes the call itself and can catch what it throws.
    const read = (mode: "strict" | "detect") => () => Shared.readV1Plugin({ default: plugin }, "p", "server", mode)
    expect(read("strict")).toThrow(new TypeError(`Plugin p ${error}`))
    if (detected) expect(read("detect")).toThrow(error)
    else expect(read("detect")()).toBeUndefined()
  })

  it("gives the plugin, with its own id or the name of its package", async () => {
    const plugin = { id: " mine ", server: run }
    // The very same object comes back, its id still untrimmed; readPluginId does the trimming.
    expect(Shared.readV1Plugin({ default: plugin }, "p", "server")).toBe(plugin)
    expect(Shared.readPluginId(plugin.id, "p")).toBe("mine")
    expect(() => Shared.readPluginId(42, "p")).toThrow("Plugin p has invalid id type number")
    expect(() => Shared.readPluginId(" ", "p")).toThrow("Plugin p has an empty id")

    // The manifest has a name, but it serves npm plugins without an id only. The path plugin below
    // is refused in the same folder.
    const root = folder({ "package.json": { name: "named" } })
    expect(await Shared.resolvePluginId("npm", "p", root, "mine")).toBe("mine")
    expect(await Shared.resolvePluginId("npm", "p", root, undefined)).toBe("named")
    await expect(Shared.resolvePluginId("file", "./p", root, undefined)).rejects.toThrow(
      "Path plugin ./p must export id",
    )
  })
})
