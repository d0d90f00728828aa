/*
 * Runs installs against a registry that the suite starts itself, whose list of requests shows what
 * was fetched and what was not. Packages given by specifier land in folders under the shared
 * cache, one for each specifier, while the `install` tests make a new project folder each time.
 * What one test has put into the cache is still there for the next, so a test that needs a first
 * install must use a specifier of its own.
 */
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { afterAll, beforeAll, describe, expect, it } from "vitest"
import * as Global from "./global.ts"
import * as Npm from "./npm.ts"
import * as NpmRegistry from "./testing/npm-registry.ts"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "./testing/small-disk.ts"

const packages = join(Global.Path.cache, "packages")
/**
 * Holds back the tarball of "slow", so that a test can act while its install is halfway. That
 * install can't finish until this is resolved.
 */
const held = Promise.withResolvers<void>()
const files = { "main.js": "export const loaded = true", "cli.js": "#!/usr/bin/env node" }
/**
 * Only the `import` condition is declared, so the entrypoint can't be found by resolving as
 * `require` does.
 */
const module = { type: "module", exports: { import: "./main.js" } }
let registry: Awaited<ReturnType<typeof NpmRegistry.start>>

beforeAll(async () => {
  registry = await NpmRegistry.start(
    [
      { name: "tool", version: "1.0.0", manifest: { ...module, bin: { tool: "cli.js" } }, files },
      { name: "tool", version: "2.0.0", manifest: { ...module, bin: { tool: "cli.js" } }, files },
      { name: "@scope/two", version: "1.0.0", manifest: { bin: { one: "cli.js", two: "cli.js" } }, files },
      { name: "slow", version: "1.0.0", manifest: module, files },
    ],
    (path) => (path.startsWith("/slow/-/") ? held.promise : undefined),
  )
})
afterAll(() => registry.close())

/**
 * Gives the requests made while `run` is under way, whoever makes them, so no other install may be
 * running. A rejection of `run` is passed on.
 */
const asked = async (run: () => Promise<unknown>) => {
  const before = registry.requests.length
  await run()
  return registry.requests.slice(before)
}

const write = (path: string, content: string) => {
  mkdirSync(join(path, ".."), { recursive: true })
  writeFileSync(path, content)
}

describe("add", () => {
  it("installs a package once and gives the module that an import loads", async () => {
    const directory = join(packages, "tool@1.0.0/node_modules/tool")
    const installed = { directory, entrypoint: pathToFileURL(join(directory, "main.js")).href }
    expect(await Npm.add("tool@1.0.0")).toEqual(installed)
    expect(await asked(async () => expect(await Npm.add("tool@1.0.0")).toEqual(installed))).toEqual([])
  })

  it("waits for an install that is under way", async () => {
    const first = Npm.add("slow")
    // Once the tarball is asked for, the first install is surely in progress, and the second call
    // meets it there.
    await expect.poll(() => registry.requests).toContain("/slow/-/1.0.0.tgz")
    const second = Npm.add("slow")
    // Has to come before either promise is awaited, or the test would wait for itself.
    held.resolve()
    expect(await second).toEqual(await first)
    expect((await second).entrypoint).toMatch(/main\.js$/)
    // One download for two calls shows that the second did not install on its own.
    expect(registry.requests.filter((path) => path.startsWith("/slow/-/"))).toHaveLength(1)
  })

  it("starts anew after an install that was cut off", async () => {
    const modules = join(packages, "tool@2/node_modules")
    // A manifest without its `main.js` and `cli.js`, beside the mark `.installing`, stands for the
    // interrupted install. Taken as complete, the folder would give no entrypoint.
    write(join(modules, "tool/package.json"), JSON.stringify({ name: "tool", version: "2.0.0", ...module }))
    write(join(modules, ".installing"), "")
    expect((await Npm.add("tool@2")).entrypoint).toMatch(/main\.js$/)
    expect(readdirSync(join(modules, "tool")).toSorted()).toEqual(["cli.js", "main.js", "package.json"])
  })

  // The last one begins like a plain name but climbs out of the cache. `add` rejects before any
  // request is made, whereas `which` gives undefined.
  it.each(["../outside", "..", ".", "", "a/../../../etc"])(
    "refuses %j, which is no directory of its own",
    async (specifier) => {
      expect(await asked(() => expect(Npm.add(specifier)).rejects.toThrow("does not name a directory"))).toEqual([])
      expect(await Npm.which(specifier)).toBeUndefined()
    },
  )

  it("says why a package can't be installed", () =>
    expect(Npm.add("missing")).rejects.toThrow(/Could not install missing: 404/))
})

describe("install", () => {
  // Without a manifest the folder stays empty, as for a project that has no `package.json` yet.
  const directory = (manifest?: unknown) => {
    const path = mkdtempSync(join(tmpdir(), "project-"))
    if (manifest) writeFileSync(join(path, "package.json"), JSON.stringify(manifest))
    return path
  }

  it("installs what is declared and not locked yet", async () => {
    const project = directory({ dependencies: { tool: "1.0.0" } })
    await Npm.install(project)
    // "tool" is already declared and locked at 1.0.0, so the other version asked for here changes
    // nothing, as the dependencies below confirm.
    expect(await asked(() => Npm.install(project, { add: [{ name: "tool", version: "2.0.0" }] }))).toEqual([])

    await Npm.install(project, { add: [{ name: "@scope/two" }] })
    const { dependencies } = JSON.parse(readFileSync(join(project, "package.json"), "utf8"))
    // Added without a version, the package is recorded with the exact one installed, not a range.
    expect(dependencies).toEqual({ "@scope/two": "1.0.0", tool: "1.0.0" })
    expect(readdirSync(join(project, "node_modules")).toSorted()).toEqual([
      ".bin",
      ".package-lock.json",
      "@scope",
      "tool",
    ])
  })

  // "library" comes in through `add` and is copied; "own" is declared by the project itself and
  // stays a link, as npm makes it for a folder.
  it("copies a package from its folder without asking the registry, and leaves the user's links alone", async () => {
    const [library, own] = [
      directory({ name: "library", version: "1.0.0" }),
      directory({ name: "own", version: "1.0.0" }),
    ]
    const project = directory({ dependencies: { own: `file:${own}` } })
    expect(await asked(() => Npm.install(project, { add: [{ name: "library", version: `file:${library}` }] }))).toEqual(
      [],
    )
    // `lstatSync` looks at the entry itself, where `statSync` would follow the link.
    const isLink = (name: string) => lstatSync(join(project, "node_modules", name)).isSymbolicLink()
    expect([isLink("library"), isLink("own")]).toEqual([false, true])
  })

  it("tries again after a failure", async () => {
    const project = directory({ dependencies: { missing: "1.0.0" } })
    await expect(Npm.install(project)).rejects.toThrow("404")
    // A `node_modules` left behind could make the next call take the project as installed.
    expect(existsSync(join(project, "node_modules"))).toBe(false)
    // The second failure is swallowed because only the request matters: it proves that the first
    // failure wasn't remembered.
    expect(await asked(() => Npm.install(project).catch(() => {}))).toContain("/missing")
  })

  it("starts anew beside the empty manifest that a full disk leaves", async () => {
    const project = directory()
    writeFileSync(join(project, "package.json"), "")
    await Npm.install(project, { add: [{ name: "tool", version: "1.0.0" }] })
    expect(JSON.parse(readFileSync(join(project, "package.json"), "utf8")).dependencies).toEqual({ tool: "1.0.0" })
  })

  // The install runs as a program on the small disk, and its first result must name the error
  // ENOSPC. Without such a disk the test is skipped.
  it.skipIf(!hasSmallDisk)(`adds a package again that a full disk has cut short (${NO_SMALL_DISK})`, () => {
    const program = join(import.meta.dirname, "testing/full-disk-install.ts")
    expect(runOnSmallDisk(program)).toEqual([expect.stringContaining("ENOSPC"), true, true])
  })

  // Nothing is asserted beyond the returned promise: a rejection would fail the test.
  it("does nothing in a directory that it can't write to", () => Npm.install(join(tmpdir(), "nowhere")))
})

describe("which", () => {
  it("installs the package and finds its executable", async () => {
    expect(await Npm.which("tool")).toBe(join(packages, "tool/node_modules/.bin/tool"))
    expect(await Npm.which("@scope/two", "two")).toBe(join(packages, "@scope/two/node_modules/.bin/two"))
    expect(await Npm.which("@scope/two", "three")).toBeUndefined()
  })

  // In order: a single path goes by the package's name without its scope; an entry of the
  // package's own name wins over an earlier one; failing that, the first entry of `bin` is taken,
  // here "other"; and without `bin`, the first of the names found, "another".
  it.each([
    { bin: "cli.js", name: "@scope/main", main: "main" },
    { bin: { other: "a", main: "b" }, name: "main", main: "main" },
    { bin: { other: "a", another: "b" }, name: "main", main: "other" },
    { bin: undefined, name: "main", main: "another" },
  ])("takes $main of $name with $bin", ({ bin, name, main }) => {
    expect(Npm.mainExecutable(["another", "main", "other"], name, bin)).toBe(main)
  })
})

it("names directories as Windows allows it", () => {
  // The colon, question mark, quote and tab each become one underscore, while "@" stays. On Linux
  // the colon may stay too.
  expect(Npm.sanitize('a@npm:b?"\t', "win32")).toBe("a@npm_b___")
  expect(Npm.sanitize("a@npm:b", "linux")).toBe("a@npm:b")
})
