/*
 * Runs `apply_patch` on small projects and checks the files, the questions to the user, the
 * announced events and the answer to the model. `patch`, `update` and `move` build the patch text,
 * and `project` gives a way to call the tool, or to get its refusal, along with records of what it
 * asked and published. The first group holds patches that go through, the second those that must
 * be refused without a write by the tool. The last test compares names directly, without a patch.
 */
import { execFileSync } from "node:child_process"
import { existsSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import { errorIn, project } from "../testing/file-tools.ts"
import { folder } from "../testing/folder.ts"
import { ApplyPatchTool } from "./apply_patch.ts"
import { compareNames } from "./file/patch-plan.ts"

/**
 * Puts the lines between the markers. `patch("")` leaves a blank line there, which the tool
 * answers differently from markers that follow each other directly.
 */
const patch = (...lines: ReadonlyArray<string>) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
})
/**
 * A section that replaces one line. It is a list of lines, so callers spread it into `patch`.
 */
const update = (path: string, from: string, to: string) => [`*** Update File: ${path}`, "@@", `-${from}`, `+${to}`]
/**
 * The two header lines alone, which rename a file as it is. Lines from `@@` on may follow to
 * change its text too.
 */
const move = (path: string, to: string) => [`*** Update File: ${path}`, `*** Move to: ${to}`]

describe("a patch", () => {
  it.effect("changes several files after one question", () => {
    const { call, path, read, asked, published } = project({
      files: { old: "a\nb\n", changed: "  a\n", "x/moved": "a\n", over: "a\n" },
      // The error is filed under the new name, so the answer has to look up diagnostics where the
      // moved file ends up.
      diagnostics: (directory) => ({ [`${directory}/y/moved`]: [errorIn("No")] }),
    })
    // `over` exists already, so adding it counts as an update below, with one line added and one
    // deleted.
    const sections = [
      ["*** Add File: new", "+a"],
      ["*** Delete File: old"],
      update("changed", "  a", "  b"),
      [...move("x/moved", "y/moved"), "@@", "-a", "+b"],
      ["*** Add File: over", "+b"],
    ]
    return Effect.gen(function* () {
      const result = yield* call(ApplyPatchTool, patch(...sections.flat()))
      expect(["new", "changed", "y/moved", "over"].map(read)).toEqual(["a\n", "  b\n", "b\n", "b\n"])
      expect(["old", "x/moved"].map((name) => existsSync(path(name)))).toEqual([false, false])

      // The patterns follow the order of the sections, and the move gives two of them, source
      // first. That makes six patterns for five sections.
      const patterns = ["new", "old", "changed", "x/moved", "y/moved", "over"]
      const files = [
        { relativePath: "new", type: "add", additions: 1, deletions: 0 },
        { relativePath: "old", type: "delete", additions: 0, deletions: 2 },
        { relativePath: "changed", type: "update", patch: expect.stringContaining("-  a\n+  b\n") },
        { relativePath: "y/moved", type: "move", filePath: path("x/moved"), movePath: path("y/moved") },
        { relativePath: "over", type: "update", additions: 1, deletions: 1 },
      ]
      const changes = { diff: expect.stringContaining("-a\n+b\n"), files }
      // `toMatchObject` also compares the length of a list, so this fails if the tool asks once
      // per file instead of once for the patch.
      expect(asked).toMatchObject([
        { permission: "edit", patterns, always: ["*"], metadata: { filepath: patterns.join(", "), ...changes } },
      ])
      // A move is announced as an `unlink` of the old name and then an `add` of the new one.
      expect(published.filter(([type]) => type === "file.watcher.updated").map(([, data]) => data)).toEqual([
        { file: path("new"), event: "add" },
        { file: path("old"), event: "unlink" },
        { file: path("changed"), event: "change" },
        { file: path("x/moved"), event: "unlink" },
        { file: path("y/moved"), event: "add" },
        { file: path("over"), event: "change" },
      ])
      expect(result.metadata).toMatchObject(changes)
      expect(result.output).toBe(
        `Success. Updated the following files:\nA new\nD old\nM changed\nM y/moved\nM over\n\nLSP errors detected in y/moved, please fix:\n<diagnostics file="${path("y/moved")}">\nERROR [1:1] No\n</diagnostics>`,
      )
    })
  })

  it.effect("takes what a command takes when one of its files decides what runs", () => {
    const { call, asked } = project({ files: { a: "a\n" } })
    return Effect.gen(function* () {
      yield* call(
        ApplyPatchTool,
        patch("*** Add File: b", "+b", ...move("a", ".git/hooks/post-commit"), "@@", "-a", "+b"),
      )
      // Git runs the hook, so the whole patch is asked for as a command, the ordinary file `b`
      // included. `always` is empty here, where a patch of ordinary files has `*`.
      expect(asked).toMatchObject([{ patterns: ["b", "a", ".git/hooks/post-commit"], always: [], asCommand: true }])
    })
  })

  it.effect("builds each section on those before it", () => {
    const { call, path, read } = project({ directory: folder({ a: "one\ntwo\n" }, 0o755) })
    // The text goes from `one two` to `1 two` to `1 2`, moves to `b`, and becomes `one 2` there.
    // Read against the files on disk alone, the last update would find no `b`. The name `a` is
    // free again for the added file.
    const sections = [update("a", "one", "1"), update("a", "two", "2"), move("a", "b"), update("b", "1", "one")]
    return Effect.gen(function* () {
      yield* call(ApplyPatchTool, patch(...sections.flat(), "*** Add File: a", "+new"))
      expect(["a", "b"].map(read)).toEqual(["new\n", "one\n2\n"])
      // `./b` is the file itself under another spelling of the path. Taken for a real move, the
      // section would end by removing what it had just written.
      yield* call(ApplyPatchTool, patch(...move("b", "./b"), "@@", "-2", "+two"))
      expect(read("b")).toBe("one\ntwo\n")
      expect(statSync(path("b")).mode & 0o777).toBe(0o755)
    })
  })

  it.effect("can be taken back section by section, whatever formatters made of it", () => {
    // Formatting twice gives the same as once: `1;` becomes `1 ;` and stays so. The text on disk
    // thus differs from what the patch asked for.
    const format = (path: string) => writeFileSync(path, readFileSync(path, "utf8").replaceAll(/ *;/g, " ;"))
    const { call, directory, read } = project({ files: { a: "one\ntwo\n" }, format })
    return Effect.gen(function* () {
      const args = patch(...update("a", "one", "1;"), ...update("a", "two", "2;"))
      const { metadata } = yield* call(ApplyPatchTool, args)
      expect(read("a")).toBe("1 ;\n2 ;\n")
      // The last section is undone first, because its patch was made against the text that the
      // first one left.
      for (const file of metadata.files.toReversed()) {
        // `git apply` drops the first component of a path, so the absolute directory is swapped
        // for a single `x/` that can be dropped.
        const input = file.patch.replaceAll(`${directory}/`, "x/")
        execFileSync("git", ["apply", "--reverse", "-"], { cwd: directory, input })
      }
      expect(read("a")).toBe("one\ntwo\n")
    })
  })

  it.effect("deletes what it could not edit", () => {
    const { call, path } = project()
    // The byte 0xff can't occur in UTF-8, so an update of this file would be refused. Deleting it
    // needs no text.
    writeFileSync(path("binary"), Buffer.from([0xff, 0]))
    return Effect.gen(function* () {
      yield* call(ApplyPatchTool, patch("*** Delete File: binary"))
      expect(existsSync(path("binary"))).toBe(false)
    })
  })
})

describe("no file changes", () => {
  const verification = "apply_patch verification failed: "

  // Each row has the name of the case, the arguments and a piece of the expected message.
  it.effect.each<readonly [string, { patchText: string }, string]>([
    ["without a patch", { patchText: "" }, "patchText is required"],
    ["for other text", { patchText: "x" }, `${verification}Error: Invalid patch format: missing Begin/End markers`],
    ["for an empty patch", { patchText: " *** Begin Patch\r\n*** End Patch\n" }, "patch rejected: empty patch"],
    ["for a patch without sections", patch(""), `${verification}no hunks found`],
    ["when a file to update is missing", patch(...update("z", "a", "b")), `${verification}Failed to read file to`],
    ["when a file to delete is missing", patch("*** Delete File: z"), `${verification}File `],
    ["when a section changes nothing", patch("*** Update File: a", " a"), "changes nothing"],
    [
      "when a later header is misspelt",
      patch(...update("a", "a", "1"), "*** Updat File: b", "@@", "-b"),
      "Invalid section",
    ],
    ["when a moved file would replace another", patch(...move("a", "b")), "already exists"],
    ["when a moved file would replace a link to it", patch(...move("a", "link")), "already exists"],
    ["when a file isn't UTF-8", patch(...update("latin", "a", "b")), "not a UTF-8 text file"],
    [
      "when the third of three sections doesn't match",
      patch(...update("a", "a", "1"), "*** Delete File: b", ...update("c", "x", "y")),
      "Failed to find expected lines in ",
    ],
  ])("%s", ([, args, message]) => {
    const { refusal, path, read, asked } = project({ files: { a: "a\n", b: "b\n", c: "c\n" } })
    // The link leads to `a`, so moving `a` onto it must be refused even though both names reach
    // the same content.
    symlinkSync("a", path("link"))
    // In Latin-1 the é is the single byte 0xe9, and with a space after it that isn't valid UTF-8.
    writeFileSync(path("latin"), Buffer.from("caf\xe9 a\n", "latin1"))
    return Effect.gen(function* () {
      expect(yield* refusal(ApplyPatchTool, args)).toContain(message)
      // Several rows start with a section that would succeed by itself. `a` keeps its text only if
      // all sections are checked before the first write.
      expect(["a", "b", "c"].map(read)).toEqual(["a\n", "b\n", "c\n"])
      // A patch that can't be applied is refused before the user is troubled with a question.
      expect(asked).toEqual([])
    })
  })

  it.effect("when one of them changes while the user is asked", () => {
    const { refusal, path, read } = project({ files: { a: "a\n", b: "b\n" } })
    // Writes to `b` at the moment of the question, after the patch was planned on the old text and
    // before any step runs.
    const ask = () => Effect.sync(() => writeFileSync(path("b"), "c\n"))
    return Effect.gen(function* () {
      const args = patch(...update("a", "a", "1"), ...update("b", "b", "2"))
      expect(yield* refusal(ApplyPatchTool, args, { ask })).toContain("was changed in the meantime")
      // `a` comes first in the patch and could have been written, yet it stays as it was, since
      // all files are compared before the first step.
      expect(["a", "b"].map(read)).toEqual(["a\n", "c\n"])
    })
  })
})

// Names that differ in case or in Unicode form alone count as respelled: the third pair is a
// decomposed small é against a composed capital É. A link is another name, wherever it leads.
it("a new spelling is a move although both names lead to the file", () => {
  expect(compareNames("/p/a", "/p/a")).toBe("same")
  expect(compareNames("/p/Readme.md", "/p/README.md")).toBe("respelled")
  expect(compareNames("/p/e\u0301", "/p/\u00C9")).toBe("respelled")
  expect(compareNames("/p/a", "/p/link")).toBe("other")
})
