/*
 * Runs the glob and grep tools with a real ripgrep on small projects made for each test. From
 * `project` a test takes `call` for results, `refusal` for the message of a failure, `path` for
 * absolute paths and `asked` for the permissions requested. The tests share no files, only the
 * PATH that is set below before any of them runs.
 */
import { execFileSync } from "node:child_process"
import { delimiter, dirname } from "node:path"
import { it } from "@effect/vitest"
import { rgPath } from "@vscode/ripgrep"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import { project } from "../testing/file-tools.ts"
import { GlobTool } from "./glob.ts"
import { GrepTool } from "./grep.ts"
import type { ToolContext } from "./tool.ts"

// The package's folder comes first, so its ripgrep is found before one that the machine has
// installed.
process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)

/**
 * Gives files many/0.txt, many/1.txt and so on, each with a single matching line.
 */
const many = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`many/${index}.txt`, "needle\n"]))

describe("glob", () => {
  it.live("gives the absolute paths of the files that match", () => {
    // .hidden/a.ts fits the pattern too, yet the expected output lacks it: glob passes over hidden
    // folders.
    const { call, path, asked } = project({ files: { "src/x/a.ts": "", "src/b.js": "", ".hidden/a.ts": "" } })
    return Effect.gen(function* () {
      expect(yield* call(GlobTool, { pattern: "**/*.ts" })).toEqual({
        title: "",
        output: path("src/x/a.ts"),
        metadata: { count: 1, truncated: false },
      })
      // Finding nothing is a normal result, not a failure. The title is the searched folder
      // relative to the project, hence empty above and "src" here.
      expect(yield* call(GlobTool, { pattern: "*.py", path: "src" })).toMatchObject({
        title: "src",
        output: "No files found",
      })
      // Permission is asked for the pattern, once per call, even if nothing is found.
      expect(asked.map(({ permission, patterns }) => [permission, ...patterns])).toEqual([
        ["glob", "**/*.ts"],
        ["glob", "*.py"],
      ])
    })
  })

  it.live("stops at 100 files", () => {
    // One file more than the limit, the smallest number that makes the result truncated.
    const { call } = project({ files: many(101) })
    return Effect.gen(function* () {
      const { output, metadata } = yield* call(GlobTool, { pattern: "*.txt" })
      expect(metadata).toEqual({ count: 100, truncated: true })
      // The first 100 lines are paths; what follows is an empty line and the notice.
      expect(output.split("\n").slice(100)).toEqual(["", expect.stringContaining("showing first 100 results")])
    })
  })

  it.live("searches directories only", () => {
    const { refusal, path } = project({ files: { a: "" } })
    return Effect.gen(function* () {
      expect(yield* refusal(GlobTool, { pattern: "*", path: "a" })).toBe(`glob path must be a directory: ${path("a")}`)
      // Nothing exists at b, and here the failure is reported as one of running ripgrep.
      expect(yield* refusal(GlobTool, { pattern: "*", path: "b" })).toContain("ripgrep execution failed")
    })
  })
})

describe("grep", () => {
  // The last line of b.js has no newline, which shows in the expected blocks.
  const files = { "src/a.ts": "one\nneedle 1\nneedle 2\n", "src/b.js": "needle 3" }

  it.live("gives the matching lines below their files", () => {
    const { call, path } = project({ files })
    return Effect.gen(function* () {
      const { output, metadata } = yield* call(GrepTool, { pattern: "needle \\d" })
      const blocks = [
        `${path("src/a.ts")}:\n  Line 2: needle 1\n\n  Line 3: needle 2\n`,
        `${path("src/b.js")}:\n  Line 1: needle 3`,
      ]
      const [first, ...rest] = output.split("\n")
      expect([first, metadata]).toEqual(["Found 3 matches", { matches: 3, truncated: false }])
      // ripgrep searches files side by side.
      expect([blocks.join("\n\n"), blocks.toReversed().join("\n\n")]).toContain(rest.join("\n"))
    })
  })

  it.live.each<readonly [string, object, ReadonlyArray<string>]>([
    ["one file", { path: "src/b.js" }, ["src/b.js"]],
    ["the files of a kind", { include: "*.ts" }, ["src/a.ts"]],
    ["a directory", { path: "lib" }, ["lib/.hidden"]],
  ])("searches %s", ([, args, expected]) => {
    // lib/.hidden also contains the needle, so the first two cases prove that path and include
    // narrow the search, and the third that grep reads hidden files.
    const { call, path } = project({ files: { ...files, "lib/.hidden": "needle" } })
    return Effect.gen(function* () {
      const { output } = yield* call(GrepTool, { pattern: "needle", ...args })
      // Picks the headings, which are lines that start with a slash and end with a colon; the
      // lookahead leaves the colon out.
      expect(output.match(/^\/.*(?=:$)/gm)).toEqual(expected.map(path))
    })
  })

  it.live("searches a single file only when it may be read", () => {
    const { call, refusal } = project({ files: { ...files, ".env": "needle" } })
    // Refuses only "read". The search in src still succeeds, so a folder needs no such permission,
    // whereas the single file does.
    const ask: ToolContext["ask"] = ({ permission, patterns }) =>
      permission === "read" ? Effect.fail(new Error(`no ${patterns}`)) : Effect.void
    return Effect.gen(function* () {
      expect(yield* refusal(GrepTool, { pattern: "needle", path: ".env" }, { ask })).toBe("no .env")
      expect((yield* call(GrepTool, { pattern: "needle", path: "src" }, { ask })).output).toContain("Found 3")
    })
  })

  it.live("stops at 100 lines", () => {
    // All matches are in one file, so the limit must count lines and not files.
    const { call } = project({ files: { a: "needle\n".repeat(200) } })
    return Effect.gen(function* () {
      const { output } = yield* call(GrepTool, { pattern: "needle" })
      expect(output).toMatch(/^Found 100 matches \(more matches available\)\n(.*\n)*\n\(Results truncated\. .*\)$/)
    })
  })

  it.live("says what is wrong", () => {
    const { call, refusal, path } = project({ files })
    return Effect.gen(function* () {
      expect((yield* call(GrepTool, { pattern: "nowhere" })).output).toBe("No files found")
      expect(yield* refusal(GrepTool, { pattern: "" })).toBe("pattern is required")
      expect(yield* refusal(GrepTool, { pattern: "a(" })).toContain("unclosed group")
      expect(yield* refusal(GrepTool, { pattern: "a", path: "b" })).toBe(`Path not found: ${path("b")}`)
      // A named pipe is neither a file nor a folder, and reading one that has no writer would
      // block.
      execFileSync("mkfifo", [path("pipe")])
      expect(yield* refusal(GrepTool, { pattern: "a", path: "pipe" })).toBe(`Not a regular file: ${path("pipe")}`)
    })
  })
})
