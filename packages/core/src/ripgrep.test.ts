import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, dirname, join } from "node:path"
import { expect, layer } from "@effect/vitest"
import { rgPath } from "@vscode/ripgrep"
import { Effect } from "effect"
import { compile } from "./effect/layer-node.ts"
import * as Ripgrep from "./ripgrep.ts"

process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)

const limit = Number.MAX_SAFE_INTEGER

const folder = (files: Readonly<Record<string, string | Uint8Array>>) => {
  const root = mkdtempSync(join(tmpdir(), "ripgrep-"))
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), content)
  }
  return root
}

const paths = (entries: ReadonlyArray<{ readonly path: string }>) => entries.map((entry) => entry.path).toSorted()

layer(compile(Ripgrep.node), { excludeTestServices: true })((it) => {
  const cwd = folder({
    "a.ts": "const one = 1\n",
    "src/b.ts": "one\nONE one\n",
    "src/c.md": "one -two\n",
    ".hidden": "one\n",
    ".git/config": "one\n",
  })

  it.effect("lists files by glob, hidden ones when asked, never those of Git", () =>
    Effect.gen(function* () {
      expect(paths(yield* Ripgrep.use.glob({ cwd, pattern: "**/*.ts", limit }))).toEqual(["a.ts", "src/b.ts"])
      expect(paths(yield* Ripgrep.use.find({ cwd, pattern: "*", limit, hidden: true }))).toEqual([
        ".hidden",
        "a.ts",
        "src/b.ts",
        "src/c.md",
      ])
      const seen: Array<string> = []
      const onEntry = (entry: { readonly path: string }) => Effect.sync(() => seen.push(entry.path))
      const found = yield* Ripgrep.use.find({
        cwd,
        pattern: "*",
        limit: 2,
        onEntry: (entry) => Effect.asVoid(onEntry(entry)),
      })
      expect(seen).toEqual(found.map((entry) => entry.path))
      expect(seen).toHaveLength(2)
    }),
  )

  it.effect.each<readonly [string, ReadonlyArray<string>]>([
    ["*", ["src/a.js", "src/deep/b.js"]],
    ["**", ["src/a.js", "src/deep/b.js"]],
    ["**/*", ["src/a.js", "src/deep/b.js"]],
    ["*.*", [".ignore", "src/a.js", "src/deep/b.js"]],
    ["src/*", ["src/a.js"]],
    ["./src/*.js", ["src/a.js"]],
    ["{src,lib}/**/*.js", ["src/a.js", "src/deep/b.js"]],
    ["lib/**/*.js", []],
    ["!b.js", ["src/a.js"]],
    [".env*", [".env"]],
    ["src/made.js", ["src/made.js"]],
    ["././src/made.js", ["src/made.js"]],
  ])("is led into no ignored folder by %s", ([pattern, expected]) =>
    Effect.gen(function* () {
      const files = ["src/a.js", "src/deep/b.js", "src/made.js", "lib/x.d/a.js", "lib/.env", ".env", ".envs/.env"]
      const root = folder({
        ".ignore": "lib\n.env*\nmade.js\n",
        ...Object.fromEntries(files.map((name) => [name, "one"])),
      })
      expect(paths(yield* Ripgrep.use.glob({ cwd: root, pattern, limit }))).toEqual(expected)
      const found = yield* Ripgrep.use.grep({ cwd: root, pattern: "one", include: pattern, limit })
      expect(paths(found.map(({ entry }) => entry))).toEqual(expected.filter((name) => name !== ".ignore"))
    }),
  )

  it.effect.each(["lib", "lib/*", "**/lib/**"])("searches a named folder although %s is ignored", (rule) =>
    Effect.gen(function* () {
      const root = join(folder({ ".ignore": rule, "lib/a.js": "one", "lib/node_modules/b.js": "one" }), "lib")
      writeFileSync(join(root, ".ignore"), "node_modules")
      expect(paths(yield* Ripgrep.use.glob({ cwd: root, pattern: "*.js", limit }))).toEqual(["a.js"])
      const found = yield* Ripgrep.use.grep({ cwd: root, pattern: "one", limit })
      expect(paths(found.map(({ entry }) => entry))).toEqual(["a.js"])
    }),
  )

  it.effect("searches contents, in one file or in those that a glob selects", () =>
    Effect.gen(function* () {
      const grep = (input: Partial<Ripgrep.GrepInput>) =>
        Effect.map(Ripgrep.use.grep({ cwd, pattern: "one", limit, ...input }), (matches) =>
          matches.map(({ entry, line }) => `${entry.path}:${line}`).toSorted(),
        )
      expect(yield* grep({})).toEqual([".hidden:1", "a.ts:1", "src/b.ts:1", "src/b.ts:2", "src/c.md:1"])
      expect(yield* grep({ include: "*.md" })).toEqual(["src/c.md:1"])
      expect(yield* grep({ file: "a.ts" })).toEqual(["a.ts:1"])
      expect(yield* grep({ pattern: "-two" })).toEqual(["src/c.md:1"])
      expect(yield* grep({ pattern: "nowhere" })).toEqual([])
      expect(yield* grep({ limit: 1 })).toHaveLength(1)
    }),
  )

  it.effect("finds matches in minified files and in those that are not UTF-8", () =>
    Effect.gen(function* () {
      const root = folder({
        "bundle.js": `needle${";x".repeat(500_000)}\n`,
        "latin.txt": Buffer.from("needle caf\u00e9\n", "latin1"),
      })
      const matches = yield* Ripgrep.use.grep({ cwd: root, pattern: "needle.*", limit })
      const texts = matches.map(({ entry, text }) => [entry.path, text.length]).toSorted()
      expect(texts).toEqual([
        ["bundle.js", 2003],
        ["latin.txt", 12],
      ])
    }),
  )

  it.effect("says what is wrong with a pattern, a glob or a directory", () =>
    Effect.gen(function* () {
      const pattern = yield* Effect.flip(Ripgrep.use.grep({ cwd, pattern: "a(", limit }))
      expect([pattern._tag, pattern.message]).toEqual([
        "Ripgrep.InvalidPatternError",
        expect.stringContaining("unclosed group"),
      ])
      const lineBreak = yield* Effect.flip(Ripgrep.use.grep({ cwd, pattern: "a\\nb", limit }))
      expect(lineBreak._tag).toBe("Ripgrep.InvalidPatternError")
      const glob = yield* Effect.flip(Ripgrep.use.glob({ cwd, pattern: "{a", limit }))
      expect([glob._tag, glob.message]).toEqual(["Ripgrep.Error", expect.stringContaining("error parsing glob")])
      const missing = yield* Effect.flip(Ripgrep.use.glob({ cwd: join(cwd, "none"), pattern: "*", limit }))
      expect(missing.message).toBe("ripgrep execution failed")
    }),
  )

  it.effect("ends when its signal is aborted", () =>
    Effect.gen(function* () {
      const error = yield* Effect.flip(Ripgrep.use.find({ cwd, pattern: "*", limit, signal: AbortSignal.abort() }))
      expect([error.message, (error.cause as Error).name]).toEqual(["ripgrep execution failed", "AbortError"])
    }),
  )
})
