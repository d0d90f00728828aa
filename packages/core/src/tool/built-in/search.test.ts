/*
 * Runs glob and grep on real files and compares the text for the model, the structured output and
 * the permission requests. The tests go from plain searches to links out of the project, files
 * that may not be read, and the upper bound on results. Both tools share the code that places a
 * search, so the link test runs once for each of them.
 */
import { symlinkSync } from "node:fs"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { folderWith, project, rule } from "../../testing/tools.ts"

it.live("finds files and lines, and names them from the location", () =>
  Effect.gen(function* () {
    // A file named "-" shows that grep searches the file itself and does not wait for standard
    // input.
    const { call, settle, path, asked } = yield* project({
      "sub/a.md": "hit\nmiss\nhit\n",
      "b.txt": "hit\n",
      "-": "hit",
    })
    const { result, output } = yield* settle("glob", { pattern: "*.md", path: "sub" })
    // The model's text has the absolute path, the structured output the relative one.
    expect([result.value, output?.structured]).toEqual([path("sub/a.md"), [{ path: "sub/a.md", type: "file" }]])
    expect(asked).toMatchObject([{ action: "glob", resources: ["*.md"], metadata: { root: "sub", path: "sub" } }])
    // Both hits stand under one heading. The empty line between them is the newline that ends the
    // matched line; the file "-" has none, so its text below ends without one.
    expect(yield* call("grep", { pattern: "hit", include: "*.md" })).toBe(
      `Found 2 matches\n${path("sub/a.md")}:\n  Line 1: hit\n\n  Line 3: hit\n`,
    )
    expect(yield* call("grep", { pattern: "hit", path: "-" })).toBe(`Found 1 matches\n${path("-")}:\n  Line 1: hit`)
    // The files hold four hits. A search that stops at the 3 that were asked for is complete, so
    // no notice may follow.
    expect(yield* call("grep", { pattern: "hit", limit: 3 })).toMatch(/^Found 3 matches\n(?!.*Stopped)/s)
    for (const tool of ["glob", "grep"]) expect(yield* call(tool, { pattern: "none" })).toBe("No files found")
    // An unclosed group is no valid expression, so the search itself fails, which must not read as
    // "No files found".
    expect(yield* call("grep", { pattern: "(" })).toBe("Unable to grep for (")
    expect(yield* call("grep", { pattern: "hit", path: "missing" })).toBe("Unable to grep for hit")
    expect(yield* call("glob", { pattern: "*", path: "missing" })).toBe("Unable to find files matching *")
  }),
)

it.live.each(["glob", "grep"])("%s asks before it follows a link out of the project", (tool) =>
  Effect.gen(function* () {
    const [outside, secret] = [folderWith({ hit: "hit" }), folderWith({ hit: "hit" })]
    const { call, path, requested } = yield* project({}, { rules: [rule("deny", "external_directory", `${secret}/*`)] })
    symlinkSync(outside, path("out"))
    symlinkSync(secret, path("secret"))
    expect(yield* call(tool, { pattern: "hit", path: "out" })).toContain(`${outside}/hit`)
    expect(yield* call(tool, { pattern: "hit", path: "secret" })).toMatch(/^Unable to/)
    // For the open folder the request for the directory precedes the one for the tool. The denied
    // folder adds nothing: the call ends before any request.
    expect(requested()).toEqual([`external_directory ${outside}/*`, `${tool} hit`])
  }),
)

it.live("a file that may not be read is not searched", () =>
  Effect.gen(function* () {
    // The pattern also covers a file in a subfolder. The two calls below differ only in how they
    // name it, and the denial must hold for both.
    const rules = [rule("allow"), rule("deny", "read", "*.env")]
    const { call, path } = yield* project({ "sub/.env": "hit", "sub/a": "hit" }, { rules })
    expect(yield* call("grep", { pattern: "hit", path: "sub/.env" })).toMatch(/^Unable to/)
    expect(yield* call("grep", { pattern: "hit", path: path("sub/.env") })).toMatch(/^Unable to/)
    expect(yield* call("grep", { pattern: "hit", path: "sub/a" })).toContain("Found 1")
  }),
)

it.live("stops at ten thousand results, and says so", () =>
  Effect.gen(function* () {
    const { settle } = yield* project({ a: "hit\n".repeat(10_050) })
    // The limit of 20000 is cut to 10000, fewer than the 10050 lines. As more was asked for than
    // came back, the notice appears.
    const { result, output } = yield* settle("grep", { pattern: "hit", limit: 20_000 })
    expect(output?.structured).toHaveLength(10_000)
    expect(result.value).toContain("(Stopped at 10000 results.")
  }),
)
