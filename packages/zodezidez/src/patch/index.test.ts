/*
 * Follows patches from their text to the disk: how they are parsed, what their chunks make of a
 * source text, and how they are applied or merely checked. The `sections` fixture runs through
 * most of this: parsing compares it with `parsed`, and both disk tests use it on a folder that
 * holds `old.txt` and `from.txt`. A change to it therefore has to be carried into all of those
 * expectations. The chunk tests need no files, as `update` parses a single section and derives the
 * new text in memory.
 */
import { existsSync, readFileSync, statSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import { folder } from "../testing/folder.ts"
import * as Patch from "./index.ts"

/**
 * Called without lines, it gives the two markers alone, which is a valid patch with no hunks.
 */
const patch = (...lines: ReadonlyArray<string>) => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n")

/**
 * The blank line between `+a` and `+b` belongs to the new file although it has no sign, while the
 * one before the next header is dropped: the contents are `a\n\nb`. The line ` zero` stands before
 * any `@@` and so forms a chunk without a context.
 */
const sections = [
  "*** Add File: new.txt",
  "+a",
  "",
  "+b",
  "",
  "*** Delete File: old.txt",
  "*** Update File: from.txt",
  "*** Move to: to.txt",
  " zero",
  "@@ def f():",
  " one",
  "-two",
  "+three",
  "*** End of File",
  "@@",
  "+four",
]

/**
 * `toEqual` ignores undefined properties, so chunks without a context or an end-of-file mark
 * simply leave those fields out.
 */
const parsed = [
  { type: "add", path: "new.txt", contents: "a\n\nb" },
  { type: "delete", path: "old.txt" },
  {
    type: "update",
    path: "from.txt",
    move_path: "to.txt",
    chunks: [
      { old_lines: ["zero"], new_lines: ["zero"] },
      { old_lines: ["one", "two"], new_lines: ["one", "three"], change_context: "def f():", is_end_of_file: true },
      { old_lines: [], new_lines: ["four"] },
    ],
  },
]

describe("a patch", () => {
  it.each([
    ["as it is", patch(...sections)],
    ["in a heredoc", `cat <<'EOF'\n${patch(...sections)}\nEOF\n`],
    ["among other text", `Here it is:\n ${patch(...sections)} \nDone.`],
  ])("is read %s", (_, text) => {
    expect(Patch.parsePatch(text).hunks).toEqual(parsed)
  })

  it("may follow another one, and may name the markers in a file", () => {
    // The blank before the inner `*** End Patch` makes it a context line, so it must appear in
    // both the old and the new lines instead of ending the patch.
    const [first, second] = ["*** Delete File: a", "*** Update File: b\n@@\n *** End Patch\n-c"]
    const { hunks } = Patch.parsePatch(`${patch(first)}\n\n${patch(second)}`)
    const chunks = [{ old_lines: ["*** End Patch", "c"], new_lines: ["*** End Patch"] }]
    expect(hunks).toEqual([
      { type: "delete", path: "a" },
      { type: "update", path: "b", chunks },
    ])
  })

  it("needs both of its markers in order", () => {
    expect(Patch.parsePatch(patch()).hunks).toEqual([])
    // The last text holds a complete empty patch behind a stray end marker, and is refused all the
    // same.
    for (const text of ["", "*** Begin Patch", `*** End Patch\n${patch()}`]) {
      expect(() => Patch.parsePatch(text)).toThrow("Invalid patch format: missing Begin/End markers")
    }
  })

  // A blank line is refused directly after the header of a new file, though `sections` shows that
  // one between added lines is kept. The misspelt header must fail rather than vanish with its
  // section.
  it.each([
    [["*** Add File: a", "+x", "y"], 'Invalid line in the new file a: "y". Every line of a new file begins with "+".'],
    [["*** Add File: a", "", "+x"], 'Invalid line in the new file a: ""'],
    [["*** Update File: a", "@@", "+x", "y", "+z"], 'Invalid line in the update of a: "y"'],
    [["*** Update File: a", "y", "@@", "+z"], 'Invalid line in the update of a: "y"'],
    [["*** Delete File: a", "*** Updat File: b", "@@", "+z"], 'Invalid section header: "*** Updat File: b"'],
    [["*** Add File:", "+x"], 'Invalid section header: "*** Add File:"'],
    [["*** Update File: a", "*** Move to:", "@@", "+z"], '"*** Move to:" of a names no path'],
  ])("with %j is refused, as a change would be lost", (body, message) => {
    // Given a string, `toThrow` looks for it anywhere in the message, so the table may quote only
    // a part.
    expect(() => Patch.parsePatch(patch(...body))).toThrow(message)
  })
})

/** The text of a file after the body of an update section. */
const update = (source: string, ...body: ReadonlyArray<string>) => {
  const [hunk] = Patch.parsePatch(patch("*** Update File: f", ...body)).hunks
  // The type of the hunk has to be narrowed before its chunks can be read; the empty list is just
  // for the other types.
  return Patch.deriveNewContentsFromChunks("f", hunk?.type === "update" ? hunk.chunks : [], source)
}

describe("a chunk", () => {
  // Each row holds a name, the source, the expected text and the body of the section. Blank last
  // lines need the most care: with `a\n\n`, the first chunk replaces the blank line by `b`, and
  // the second must add `c` behind it, not in its place.
  it.each<readonly [string, string, string, ReadonlyArray<string>]>([
    ["is found after its context", "x\nf:\nx\n", "x\nf:\ny\n", ["@@ f:", "-x", "+y"]],
    ["may repeat its context", "f:\nx\nf:\nx\n", "f:\ny\nf:\nx\n", ["@@ f:", " f:", "-x", "+y"]],
    ["is found after a context of its indentation", " f:\nx\nf:\nx\n", " f:\ny\nf:\nx\n", ["@@  f:", "-x", "+y"]],
    ["keeps the indentation of a line without a sign", "  f:\nx\n", "  f:\ny\n", ["@@", "  f:", "-x", "+y"]],
    ["at the end of the file is found there", "x\nz\nx\n", "x\nz\ny\n", ["@@", "-x", "+y", "*** End of File"]],
    [
      "leaves the file its own blanks, quotes and dashes, and indents new lines as they are",
      "  “a” – b…\n",
      "  “a” – b…\n  c\n",
      ["@@", ' "a" - b...', "+c"],
    ],
    ["with blanks for tabs writes tabs", "a:\n\tb\n", "a:\n\tb\n\tc\n", ["@@", " a:", "     b", "+    c"]],
    ["ends each line as it was", "a\nb\r\nc\n", "a\nx\r\nc\ny\n", ["@@", " a", "-b", "+x", " c", "+y"]],
    ["of new lines alone goes to its context", "f:\na\n", "f:\nb\na\n", ["@@ f:", "+b"]],
    ["of new lines without a context goes to the end", "f:\na\n", "f:\na\nb\n", ["@@", "+b"]],
    ["may turn an empty line into one of blanks", "a\n\nb\n", "a\n  \nb\n", ["@@", " a", "-", "+  ", " b"]],
    ["needs no opening line", "a\nb\nc\n", "x\nb\n", ["-a", "+x", "@@ b", "-c"]],
    [
      "may add and keep blank lines without a sign",
      "a\n\nb\nc\n",
      "a\n\nx\n\ny\nc\n",
      ["@@", " a", "", "-b", "+x", "", "+y", ""],
    ],
    ["may end with a blank line that isn't there", "a\n", "b\n", ["@@", "-a", "+b", " "]],
    ["that adds to a replaced last line keeps both", "a\n\n", "a\nb\nc\n", ["@@ a", "-", "+b", "@@", "+c"]],
    ["keeps a blank last line that it doesn't name", "a\nb\n\n", "x\nb\n\n", ["@@", "-a", "+x"]],
    ["keeps a blank last line that is its context", "a\n\n", "x\n\n", ["@@", "-a", "+x", " "]],
    ["keeps the blank line before a last one that it removes", "a\n\nb\n", "a\n\n", ["@@", "-b"]],
    ["of a file without a last line break adds it", "a", "b\n", ["@@", "-a", "+b"]],
    ["takes on the line breaks of the file", "a\r\nb\r\nc", "a\r\nx\r\ny\r\nc\r\n", ["@@", "-b", "+x", "+y"]],
    ["with CR LF takes on those of a file with LF", "a\nb\n", "a\nx\n", ["@@\r", " a\r", "-b\r", "+x\r"]],
  ])("%s", (_, source, expected, body) => {
    // Compares exactly, so line breaks, tabs and blanks at the end count.
    expect(update(source, ...body).content).toBe(expected)
  })

  it("that doesn't match stops the whole update", () => {
    // Chunks match from the top down: once `b` has matched, the `a` above it is out of reach.
    expect(() => update("a\nb\n", "@@", "-b", "+x", "@@", "-a", "+y")).toThrow(
      /^Failed to find expected lines in f:\na$/,
    )
    expect(() => update("a\n", "@@ f:", "-a")).toThrow("Failed to find context 'f:' in f")
    // New lines without a context go to the end of the file when their chunk is the last; here
    // another chunk follows, so they are refused.
    expect(() => update("a\n", "+x", "@@", "-a")).toThrow(/^These new lines of f name no place, .*:\nx$/)
  })

  it("leaves a byte-order mark to the caller", () => {
    // The mark is missing from the diff as well as from the content; `bom` alone tells the caller
    // to put it back.
    expect(update("\uFEFFa\nb\n", "@@", "-b", "+c")).toEqual({
      unified_diff: "@@ -1 +1 @@\n a\n-b\n+c\n",
      content: "a\nc\n",
      bom: true,
    })
  })
})

describe("on disk", () => {
  const run = <A, E>(effect: Effect.Effect<A, E, FSUtil.Service>) =>
    Effect.provide(effect, LayerNode.compile(FSUtil.node))

  it.effect("hunks are written, and a move onto itself keeps the file", () => {
    const root = folder({ "old.txt": "", "from.txt": "zero\ndef f():\none\ntwo\n", "same.txt": "\uFEFFa\n" }, 0o755)
    const path = (name: string) => join(root, name)
    // The last section moves a file onto itself, where removing the old path after writing would
    // lose the file.
    const text = patch(...sections, "*** Update File: same.txt", "*** Move to: same.txt", "@@", "-a", "+b")
    return run(
      Effect.gen(function* () {
        // Both lookarounds match no characters, so the folder is inserted before each file name
        // and nothing is replaced: `Add File: new.txt` keeps its header and gets an absolute path.
        const affected = yield* Patch.applyPatch(text.replaceAll(/(?<=: )(?=\w+\.txt)/g, `${root}/`))
        // A moved file is reported as modified under its new path, and its old path isn't listed
        // as deleted.
        expect(affected).toEqual({
          added: [path("new.txt")],
          modified: [path("to.txt"), path("same.txt")],
          deleted: [path("old.txt")],
        })
        const texts = ["new.txt", "to.txt", "same.txt"].map((name) => readFileSync(path(name), "utf8"))
        // Reading as UTF-8 keeps a byte-order mark, so this also shows that applying the patch
        // restores it.
        expect(texts).toEqual(["a\n\nb", "zero\ndef f():\none\nthree\nfour\n", "\uFEFFb\n"])
        expect(["old.txt", "from.txt"].map((name) => existsSync(path(name)))).toEqual([false, false])
        // The mask removes the bits for the file type and leaves the permissions, which must
        // survive the move.
        expect(statSync(path("to.txt")).mode & 0o777).toBe(0o755)
      }),
    )
  })

  it.effect("a command is recognised and checked without a change", () => {
    const root = folder({ "old.txt": "gone", "from.txt": "zero\ndef f():\none\ntwo\n" })
    const script = `cd x && apply_patch <<'EOF'\n${patch(...sections)}\nEOF\n`
    return run(
      Effect.gen(function* () {
        // The names in the patch stay relative here, and `root` is the directory that they are
        // resolved against.
        const verify = (...argv: ReadonlyArray<string>) => Patch.maybeParseApplyPatchVerified(argv, root)
        const verified = yield* verify("bash", "-lc", script)
        // Any result but `Body` makes the left side `false`, so the comparison fails instead of
        // reading a missing action.
        expect(verified.type === "Body" && Object.fromEntries(verified.action.changes)).toEqual({
          [join(root, "new.txt")]: { type: "add", content: "a\n\nb" },
          [join(root, "old.txt")]: { type: "delete", content: "gone" },
          [join(root, "to.txt")]: {
            type: "update",
            unified_diff: "@@ -1 +1 @@\n zero\n def f():\n one\n-two\n+three\n+four\n",
            move_path: join(root, "to.txt"),
            new_content: "zero\ndef f():\none\nthree\nfour\n",
          },
        })
        expect(existsSync(join(root, "new.txt"))).toBe(false)
        // Gives the message of a `CorrectnessError` but any other result whole, which is why the
        // last case compares an object.
        const failure = (...argv: ReadonlyArray<string>) =>
          Effect.map(verify(...argv), (result) => (result.type === "CorrectnessError" ? result.error.message : result))
        expect(yield* failure(patch())).toBe("ImplicitInvocation")
        // The other spelling of the command is accepted too, so the error comes from parsing `x`.
        expect(yield* failure("applypatch", "x")).toContain("missing Begin/End")
        expect(yield* failure("apply_patch", patch("*** Delete File: x"))).toBe(
          `Failed to read file for deletion: ${join(root, "x")}`,
        )
        expect(yield* failure("bash", "-lc", "ls")).toEqual({ type: "NotApplyPatch" })
      }),
    )
  })
})
