/*
 * Runs the write tool on real folders and checks the file, the answer to the model, the permission
 * that was asked for and the published events. Several tests use the moment of asking: their ask
 * changes the disk, as another program might while the user thinks, and the tool must then refuse
 * to write. A full disk is tried in a program of its own. The error report is tested first as a
 * plain function and at the end with a real language server.
 */
import { existsSync, mkdirSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { dirname, join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "@zodezidez/core/testing/small-disk"
import { Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Config from "../config/config.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Format from "../format/index.ts"
import * as LSP from "../lsp/lsp.ts"
import { errorIn, project } from "../testing/file-tools.ts"
import { folder } from "../testing/folder.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import * as Tool from "./tool.ts"
import { errorReport, WriteTool } from "./write.ts"

describe("a file is written", () => {
  it.effect("into new directories", () => {
    const { call, path, read, asked, published } = project()
    return Effect.gen(function* () {
      const result = yield* call(WriteTool, { filePath: path("x/y/a"), content: "a\r\n" })
      // The carriage return stays: line ends are written as they were given.
      expect(read("x/y/a")).toBe("a\r\n")
      expect(result).toEqual({
        title: "x/y/a",
        output: "Wrote file successfully.",
        metadata: { diagnostics: {}, filepath: path("x/y/a"), exists: false, truncated: false },
      })
      // The pattern is relative to the project, while the metadata and the event carry the full
      // path.
      expect(asked).toMatchObject([{ permission: "edit", patterns: ["x/y/a"], metadata: { filepath: path("x/y/a") } }])
      expect(published.at(-1)).toEqual(["file.watcher.updated", { file: path("x/y/a"), event: "add" }])
    })
  })

  it.effect("over another, whose mode and byte-order mark stay", () => {
    // The old file begins with a byte-order mark and is executable; the new content says nothing
    // of either, so both must come from the old file.
    const { call, path, read, published } = project({ directory: folder({ a: "\uFEFFold" }, 0o755) })
    return Effect.gen(function* () {
      const { metadata } = yield* call(WriteTool, { filePath: "a", content: "new" })
      expect(metadata.exists).toBe(true)
      expect(read("a")).toBe("\uFEFFnew")
      expect(statSync(path("a")).mode & 0o777).toBe(0o755)
      // An existing file gives "change" where a new one gives "add".
      expect(published.at(-1)).toEqual(["file.watcher.updated", { file: path("a"), event: "change" }])
    })
  })

  it.effect("which takes what a command takes where the file decides what runs", () => {
    const directory = folder()
    // The file plugin.ts is loaded as a plugin by this configuration, so writing it decides what
    // code runs, as git's own configuration can.
    const { call, asked } = project({ directory, plugins: [`file://${directory}/plugin.ts`, "package"] })
    return Effect.gen(function* () {
      for (const filePath of ["a", ".git/config", "plugin.ts"]) yield* call(WriteTool, { filePath, content: "a" })
      // For an ordinary file the user may allow all later edits at once. For the other two there
      // is no such offer, and the request is marked to be judged like a command.
      expect(asked.map(({ always, asCommand }) => [always, asCommand])).toEqual([
        [["*"], undefined],
        [[], true],
        [[], true],
      ])
    })
  })

  it.effect("unless it appeared while the user was asked", () => {
    const { refusal, path, read } = project()
    // Runs between the tool's first look at the path and its write, when the file did not exist
    // yet.
    const ask = () => Effect.sync(() => writeFileSync(path("a"), "theirs"))
    return Effect.gen(function* () {
      expect(yield* refusal(WriteTool, { filePath: "a", content: "mine" }, { ask })).toContain("in the meantime")
      // The other program's content survives: a permission to create a file does not cover
      // overwriting one.
      expect(read("a")).toBe("theirs")
    })
  })

  it.effect("unless its folder leads elsewhere since the user was asked", () => {
    const { refusal, path } = project({ files: { "hooks/a": "" } })
    // When the user is asked, "new" does not exist; then it becomes a link to hooks, and new/b
    // would land in hooks/b, a place the user never saw.
    const ask = () => Effect.sync(() => symlinkSync("hooks", path("new")))
    return Effect.gen(function* () {
      expect(yield* refusal(WriteTool, { filePath: "new/b", content: "mine" }, { ask })).toContain("in the meantime")
      // The error alone would not do: nothing may have been written through the link either.
      expect(existsSync(path("hooks/b"))).toBe(false)
    })
  })
})

it.skipIf(!hasSmallDisk)(`on a full disk nothing changes, and the model reads why (${NO_SMALL_DISK})`, () => {
  const program = join(import.meta.dirname, "../testing/full-disk-write.ts")
  // All three writes of the program must fail with the system's own reason. The old file keeps its
  // content, and no new one is left behind half written.
  const noSpace = expect.stringContaining("ENOSPC: no space left on device")
  expect(runOnSmallDisk(program)).toEqual({ messages: [noSpace, noSpace, noSpace], old: "old", isNewThere: false })
})

it("errors are reported for the written file and for five others", () => {
  // A warning is no error: its file is missing from the report and does not use up one of the five
  // places, although it comes first.
  const warning = { ...errorIn("Careful"), severity: 2 }
  // Eight files with errors, of which the report takes the first five, 0 to 4.
  const others = Array.from({ length: 8 }, (_, index) => [`/p/${index}`, [errorIn("No")]])
  const report = errorReport("/p/a", Object.fromEntries([["/p/w", [warning]], ...others, ["/p/a", [errorIn("No")]]]))
  // The written file is named although it comes after all the others in the input, so the limit
  // does not apply to it.
  expect(report.match(/(?<=file=").*(?=")/g)).toEqual(["/p/0", "/p/1", "/p/2", "/p/3", "/p/4", "/p/a"])
  expect(report.match(/LSP errors detected in other files:\n/g)).toHaveLength(5)
})

it.live("with a language server, the answer names a type error until it is gone", () => {
  const directory = folder({ "tsconfig.json": "{}" })
  mkdirSync(join(directory, "node_modules"))
  // Resolving the package file gives the folder of the TypeScript that these tests already use.
  // Linked into the project, it is found there by the language server without an installation.
  const typescript = dirname(createRequire(import.meta.url).resolve("typescript/package.json"))
  symlinkSync(typescript, join(directory, "node_modules", "typescript"))

  const config = Layer.mock(Config.Service, { get: () => Effect.succeed({ lsp: true }) })
  // Puts the test's configuration, which switches language servers on, and an event recorder in
  // place of the real nodes; the rest of the graph is real.
  const replacements = [
    [Config.node, config],
    [EventV2Bridge.node, recordEvents().layer],
  ] as const
  const services = Layer.mergeAll(
    LayerNode.compile(LayerNode.group([FSUtil.node, Format.node, LSP.node, EventV2Bridge.node]), replacements),
    toolServices,
    config,
  )
  return Effect.gen(function* () {
    const { execute } = yield* Tool.init(yield* WriteTool)
    // Both writes go to the same file, so the second one replaces the faulty content.
    const write = (content: string) =>
      Effect.map(execute({ filePath: "a.ts", content }, toolContext()), ({ output }) => output)
    // Position 1:7 counts from one: the name "a" is the seventh character of the first line.
    expect(yield* write('const a: number = "text"\n')).toContain(
      `LSP errors detected in this file, please fix:\n<diagnostics file="${directory}/a.ts">\nERROR [1:7] Type 'string' is not`,
    )
    // The diagnostics of the first write must be gone by now, so the tool may not answer with what
    // the server said about the old content.
    expect(yield* write("const a: number = 1\n")).toBe("Wrote file successfully.")
  }).pipe(Effect.provide(services), inInstance(directory))
})
