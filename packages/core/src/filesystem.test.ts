/*
 * Tests how a location's files are read, listed and searched, on real folders with links that lead
 * inside and outside. The first group shares one layer over `root` and changes nothing there; the
 * last test has a location of its own because it adds a file. Failures of the service are defects,
 * so they are taken from the `Exit` and compared as text.
 */
import { symlinkSync, writeFileSync } from "node:fs"
import { delimiter, dirname, join } from "node:path"
import { it } from "@effect/vitest"
import { rgPath } from "@vscode/ripgrep"
import { RelativePath } from "@zodezidez/schema/base"
import { Cause, Effect, type Exit, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as FileSystem from "./filesystem.ts"
import { temporaryFolder } from "./testing/git-repository.ts"
import { locationAt } from "./testing/location.ts"

// Comes first in the PATH so that looking up `rg` by name meets the package's binary before one
// installed on the machine.
process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)

/**
 * "found.ts" holds the needle too, so a search that followed the link `out` would show up as an
 * extra match.
 */
const outside = temporaryFolder({ "secret.txt": "secret", "found.ts": "needle" })
const root = temporaryFolder({
  "b.txt": "b",
  "a.txt": "needle\n",
  ".env": "",
  "src/deep/é.ts": "one\nneedle",
  "src/page.html": "<p>",
  "ignored/x.ts": "needle",
  ".ignore": "ignored/",
})
// A relative target is resolved from the folder of the link, so "page" leads to "src/page.html"
// within `root`.
for (const [name, target] of [
  ["out", outside],
  ["secret", join(outside, "secret.txt")],
  ["page", "src/page.html"],
  ["inside", "src"],
] as const) {
  symlinkSync(target, join(root, name))
}

const layer = LayerNode.compile(FileSystem.node, [locationAt(root)]).pipe(Layer.provideMerge(Logger.layer([])))
const path = (text: string) => RelativePath.make(text)
const paths = (entries: ReadonlyArray<FileSystem.Entry>) => entries.map((entry) => entry.path)
/**
 * A success gives "none", which matches no expected message, so an operation that should have
 * failed is noticed.
 */
const defect = (exit: Exit.Exit<unknown>) => (exit._tag === "Failure" ? String(Cause.squash(exit.cause)) : "none")

// Without the test services this group runs on the real clock.
it.layer(layer, { excludeTestServices: true })("the files of a location", (it) => {
  it.effect("are read by their relative path", () =>
    Effect.gen(function* () {
      const files = yield* FileSystem.Service
      const page = yield* files.read({ path: path("page") })
      // The link's name has no extension. The type comes from the file it leads to.
      expect([Buffer.from(page.content).toString(), page.mime]).toEqual(["<p>", "text/html"])
      // An absolute path is accepted as long as it lies inside, since resolving it against the
      // directory leaves it unchanged.
      expect((yield* files.read({ path: path(join(root, "a.txt")) })).mime).toBe("text/plain")
    }),
  )

  it.effect("are listed after the directories, without links", () =>
    Effect.gen(function* () {
      const files = yield* FileSystem.Service
      // "ignored/" is listed because `list` knows no ignore rules; only the searches below leave
      // it out.
      expect(paths(yield* files.list())).toEqual(["ignored/", "src/", ".env", ".ignore", "a.txt", "b.txt"])
      // The entries keep the name that was asked for, "inside", and not that of the link's target,
      // "src".
      expect(paths(yield* files.list({ path: path("inside") }))).toEqual(["inside/deep/", "inside/page.html"])
    }),
  )

  it.effect("are found by glob and by content, below a path or in one file", () =>
    Effect.gen(function* () {
      const files = yield* FileSystem.Service
      const grep = (input: Partial<FileSystem.GrepInput>) =>
        Effect.map(files.grep({ pattern: "needle", ...input }), (matches) =>
          matches.map(({ entry, line }) => `${entry.path}:${line}`).toSorted(),
        )
      expect(paths(yield* files.glob({ pattern: "*.ts" }))).toEqual(["src/deep/é.ts"])
      expect(paths(yield* files.glob({ pattern: "*.html", path: path("inside") }))).toEqual(["inside/page.html"])
      // Given a file, `glob` searches the folder around it, hence the neighbour "src/deep/é.ts".
      // `grep`, below, stays within the one file.
      expect(paths(yield* files.glob({ pattern: "*", path: path("src/page.html") })).toSorted()).toEqual([
        "src/deep/é.ts",
        "src/page.html",
      ])
      expect(yield* grep({})).toEqual(["a.txt:1", "src/deep/é.ts:2"])
      expect(yield* grep({ path: path("src") })).toEqual(["src/deep/é.ts:2"])
      expect(yield* grep({ path: path("a.txt") })).toEqual(["a.txt:1"])
    }),
  )

  describe("stay the only ones", () => {
    const escape = "Error: Path escapes the location"
    // The first three are refused by their text alone, before the disk is asked, so
    // "../secret.txt" needn't exist. The links look harmless as text and are refused by their real
    // path. "none.txt" lies inside and fails only when its real path is looked up.
    it.effect.each([
      ["../secret.txt", escape],
      ["..", escape],
      [outside, escape],
      ["out", escape],
      ["out/found.ts", escape],
      ["secret", escape],
      ["none.txt", "NotFound"],
    ])("%s", ([input, message]) =>
      Effect.gen(function* () {
        const files = yield* FileSystem.Service
        const asked = { path: path(input!) }
        // These are only descriptions; each runs in the loop below. All four must refuse a path in
        // the same way.
        const operations: ReadonlyArray<Effect.Effect<unknown>> = [
          files.read(asked),
          files.list(asked),
          files.glob({ pattern: "*", ...asked }),
          files.grep({ pattern: "needle", ...asked }),
        ]
        for (const operation of operations) {
          expect(defect(yield* Effect.exit(operation))).toContain(message)
        }
      }),
    )

    it.effect("and are what they are taken for", () =>
      Effect.gen(function* () {
        const files = yield* FileSystem.Service
        expect(defect(yield* Effect.exit(files.read({ path: path(".") })))).toBe("Error: Path is not a file")
        expect(defect(yield* Effect.exit(files.list({ path: path("a.txt") })))).toBe("Error: Path is not a directory")
      }),
    )
  })
})

it.effect("a new file is found by its name soon", () => {
  const home = temporaryFolder({ "src/first.ts": "", "src/deep/x.ts": "", ".hidden/first.ts": "" })
  return Effect.gen(function* () {
    const files = yield* FileSystem.Service
    const find = (query: string, type?: "file" | "directory") => Effect.map(files.find({ query, type }), paths)
    /** Asks again until the listing, another process, has got so far. Time passes meanwhile, so that it is renewed. */
    const eventually = (query: string, expected: ReadonlyArray<string>) =>
      Effect.gen(function* () {
        // Only the number of results ends the loop, so a wrong answer of the right length fails at
        // the comparison below. If too few ever come, the test runs into its time limit.
        while ((yield* find(query)).length < expected.length) {
          // A plain timer waits in real time, which the other process needs. `Effect.sleep` would
          // wait for the test clock, which moves only on the next line.
          yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 5)))
          yield* TestClock.adjust("1 second")
        }
        expect(yield* find(query)).toEqual(expected)
      })

    // ".hidden/first.ts" has the same name but is not expected, as it lies in a hidden folder.
    yield* eventually("first", ["src/first.ts"])
    yield* eventually("src", ["src/", "src/deep/", "src/first.ts", "src/deep/x.ts"])
    // No waiting is needed any more: the listing was seen complete just before.
    expect(yield* find("s", "directory")).toEqual(["src/", "src/deep/"])
    expect(yield* find("deep", "file")).toEqual(["src/deep/x.ts"])

    // Written after the first listing was complete, so it can be found only once the listing is
    // renewed.
    writeFileSync(join(home, "src/second.ts"), "")
    yield* eventually("second", ["src/second.ts"])
  }).pipe(Effect.provide(LayerNode.compile(FileSystem.node, [locationAt(home)])))
})
