/*
 * Runs the edit tool on the files of a test project. A test calls `EditTool` through `call`, or
 * through `refusal` where it wants the message of the error, and then compares the file with what
 * the project recorded: the permissions asked for and the events published. Tests that need
 * something to happen between the reading and the writing of a file pass their own `ask`, since
 * the tool waits there with its snapshot already taken.
 */
import { execFileSync } from "node:child_process"
import { readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Deferred, Effect, Fiber, Layer } from "effect"
import { describe, expect } from "vitest"
import { errorIn, project } from "../testing/file-tools.ts"
import { EditTool } from "./edit.ts"

describe("an edit", () => {
  // A row holds a name, the file before, the old text, the new text and the file after. In the
  // last row the mark comes in with `newString`; `edited` splits it off the result and remembers
  // it in `bom`, so it is written once, at the front.
  it.effect.each<readonly [string, string, string, string, string]>([
    ["line breaks", "a\r\nb\r\n", "a\nb", "c\nd", "c\r\nd\r\n"],
    ["byte-order mark", "\uFEFFa\n", "a", "b", "\uFEFFb\n"],
    ["new byte-order mark", "a\n", "a", "\uFEFFb", "\uFEFFb\n"],
  ])("keeps the file's %s", ([, before, oldString, newString, after]) => {
    const { call, read } = project({ files: { a: before } })
    return Effect.gen(function* () {
      yield* call(EditTool, { filePath: "a", oldString, newString })
      expect(read("a")).toBe(after)
    })
  })

  it.effect("is shown to the user, announced, and followed by what is wrong now", () => {
    const { call, path, asked, published } = project({
      files: { "src/a.ts": "  one\n  two\n" },
      // Keyed by the absolute path, because `errorsOf` looks a file's diagnostics up by its
      // normalized path.
      diagnostics: (directory) => ({ [`${directory}/src/a.ts`]: [errorIn("No")] }),
    })
    const shown: Array<unknown> = []
    const metadata = (update: unknown) => Effect.sync(() => void shown.push(update))
    return Effect.gen(function* () {
      const filePath = path("src/a.ts")
      const result = yield* call(EditTool, { filePath, oldString: "two", newString: "three" }, { metadata })
      // The diff for people has lost the two spaces that all lines share. The patch further down
      // must keep them, or it would no longer fit the file.
      const diff = expect.stringContaining("\n one\n-two\n+three\n")
      // `always: ["*"]` is what `ask` offers when `touchCommands` finds nothing for the path.
      expect(asked).toEqual([
        { permission: "edit", patterns: ["src/a.ts"], always: ["*"], metadata: { filepath: filePath, diff } },
      ])
      expect(published).toEqual([
        ["file.edited", { file: filePath }],
        ["file.watcher.updated", { file: filePath, event: "change" }],
      ])
      const foundAt = expect.any(Number)
      const patch = expect.stringContaining("\n-  two\n")
      const filediff = { file: filePath, foundAt, patch, additions: 1, deletions: 1 }
      // This update is sent before the language servers are asked, so its diagnostics are still
      // empty. The errors appear only in the result.
      expect(shown).toEqual([{ metadata: { diff, filediff, diagnostics: {} } }])
      expect(result).toMatchObject({ title: "src/a.ts", metadata: { diff, filediff } })
      expect(result.output).toBe(
        `Edit applied successfully.\n\nLSP errors detected in this file, please fix:\n<diagnostics file="${filePath}">\nERROR [1:1] No\n</diagnostics>`,
      )
    })
  })

  it.effect("can be taken back with its patch", () => {
    // A mark, Windows line breaks and indentation together: a patch made from a tidied text would
    // miss at least one of them and fail to apply.
    const before = "\uFEFF    a\r\n    b\r\n"
    const { call, directory, read } = project({ files: { a: before } })
    return Effect.gen(function* () {
      const { metadata } = yield* call(EditTool, { filePath: "a", oldString: "b", newString: "c\n    d" })
      expect(read("a")).toBe("\uFEFF    a\r\n    c\r\n    d\r\n")
      // `git apply` drops the first part of each path, so `x/a` leads to `a` in `cwd`.
      const input = metadata.filediff.patch.replaceAll(`${directory}/`, "x/")
      execFileSync("git", ["apply", "--reverse", "-"], { cwd: directory, input })
      expect(read("a")).toBe(before)
    })
  })

  it.effect("reports what a formatter makes of it, whose byte-order mark is corrected", () => {
    // Adds a mark that the file never had, which `Bom.syncFile` then has to take off again, and a
    // line that only a diff made after formatting can contain.
    const format = (path: string) => writeFileSync(path, `\uFEFF${readFileSync(path, "utf8")}// formatted\n`)
    const { call, read } = project({ files: { a: "a\n" }, format })
    return Effect.gen(function* () {
      const { metadata } = yield* call(EditTool, { filePath: "a", oldString: "a", newString: "b" })
      expect(read("a")).toBe("b\n// formatted\n")
      expect(metadata.diff).toContain("+// formatted")
      // Added are `b` and the formatter's line, removed is `a`.
      expect(metadata.filediff).toMatchObject({ additions: 2, deletions: 1 })
    })
  })

  it.effect("without an old text creates a file", () => {
    const { call, path, read, published } = project()
    return Effect.gen(function* () {
      const { metadata } = yield* call(EditTool, { filePath: "new/a", oldString: "", newString: "a\n" })
      expect(read("new/a")).toBe("a\n")
      // A hunk header may leave out a count of one, so `+1` and `+1,1` mean the same.
      expect(metadata.filediff.patch).toMatch(/^@@ -0,0 \+1(,1)? @@$/m)
      expect(published.at(-1)).toEqual(["file.watcher.updated", { file: path("new/a"), event: "add" }])
    })
  })
})

// These refusals come from the checks ahead of the question, so besides an unchanged file the list
// of permissions asked for must be empty.
describe("nothing is written", () => {
  it.effect.each<readonly [string, object, string]>([
    ["without a path", { filePath: "", oldString: "a", newString: "b" }, "filePath is required"],
    ["when nothing would change", { filePath: "a", oldString: "a", newString: "a" }, "No changes to apply"],
    ["over a file without an old text", { filePath: "a", oldString: "", newString: "b" }, "oldString cannot be empty"],
    ["to a missing file", { filePath: "b", oldString: "a", newString: "b" }, "b not found"],
    ["to a directory", { filePath: ".", oldString: "a", newString: "b" }, "Path is a directory, not a file: "],
    ["in place of an ambiguous text", { filePath: "a", oldString: "x", newString: "z" }, "Found multiple matches"],
    ["in an unknown encoding", { filePath: "latin", oldString: "a", newString: "b" }, "not a UTF-8 text file"],
  ])("%s", ([, args, message]) => {
    // `x` stands in both lines, which makes it ambiguous as an old text, while `a` as a path is an
    // existing file.
    const { path, refusal, read, asked } = project({ files: { a: "x = 1\ny = x\n" } })
    // In Latin-1 the accented letter is the single byte E9. In UTF-8 that byte must be followed by
    // two continuation bytes, and here a space follows, so `isUtf8` says no.
    writeFileSync(path("latin"), Buffer.from("caf\xe9 a", "latin1"))
    return Effect.gen(function* () {
      expect(yield* refusal(EditTool, args)).toContain(message)
      expect([read("a"), asked]).toEqual(["x = 1\ny = x\n", []])
    })
  })

  it.effect("when the user says no, or somebody else changes the file meanwhile", () => {
    const { path, refusal, read } = project({ files: { a: "a\n" } })
    const args = { filePath: "a", oldString: "a", newString: "b" }
    return Effect.gen(function* () {
      expect(yield* refusal(EditTool, args, { ask: () => Effect.fail(new Error("No")) })).toBe("No")
      // Plays the other writer: the file changes after the snapshot was taken and before
      // `ensureUnchanged` compares it. The edit must then give way, even though the user agreed.
      const ask = () => Effect.sync(() => writeFileSync(path("a"), "a, and more\n"))
      expect(yield* refusal(EditTool, args, { ask })).toContain("was changed in the meantime")
      expect(read("a")).toBe("a, and more\n")
    })
  })
})

it.effect("a write that fails costs nothing of the file", () => {
  const { refusal, read } = project({ files: { a: "a\n" } })
  // The real file system service with one method replaced, so that reading and restoring still
  // work on the disk.
  const fullDisk = Layer.effect(
    FSUtil.Service,
    Effect.map(FSUtil.Service, (fs) => ({
      ...fs,
      // Empties the file, as a write that is cut short might, and then fails, because `a` is not a
      // link. `restoreFile` has to bring the old bytes back.
      writeWithDirs: (path: string) => Effect.andThen(fs.writeFileString(path, ""), fs.readLink(path)),
    })),
  ).pipe(Layer.provide(LayerNode.compile(FSUtil.node)))
  return Effect.gen(function* () {
    const args = { filePath: "a", oldString: "a", newString: "b" }
    expect(yield* refusal(Effect.provide(EditTool, fullDisk), args)).toContain("readLink")
    expect(read("a")).toBe("a\n")
  })
})

describe("edits of one file", () => {
  // Changes a line to upper case, so that the final text shows which edits took place.
  const edit = (oldString: string, filePath = "a") => ({ filePath, oldString, newString: oldString.toUpperCase() })

  it.effect("at the same moment are all there, whatever path each uses", () => {
    const { call, path, read } = project({ files: { a: "one\ntwo\nthree\n" } })
    symlinkSync("a", path("link"))
    const edits = [edit("one"), edit("two", "link"), edit("three", path("a"))]
    return Effect.gen(function* () {
      // The lock must cover reading as well as writing, and must see the link and the file as one.
      // Otherwise two edits could start from the same snapshot, and the later one would be refused
      // or undo the earlier one.
      yield* Effect.forEach(edits, (args) => call(EditTool, args), { concurrency: "unbounded" })
      expect(read("a")).toBe("ONE\nTWO\nTHREE\n")
    })
  })

  it.effect("wait for the user's answer, unless they are aborted", () => {
    const { call, refusal, read } = project({ files: { a: "one\ntwo\n" } })
    return Effect.gen(function* () {
      // `asked` tells the test that the first edit has reached its question, and `answer` keeps it
      // there.
      const [asked, answer] = [yield* Deferred.make<void>(), yield* Deferred.make<void>()]
      const ask = () => Effect.andThen(Deferred.succeed(asked, undefined), Deferred.await(answer))
      const first = yield* Effect.forkChild(call(EditTool, edit("one"), { ask }))
      // From here on the first edit holds the lock, so the second can't get as far as reading the
      // file.
      yield* Deferred.await(asked)
      const stop = new AbortController()
      const second = yield* Effect.forkChild(refusal(EditTool, edit("two"), { abort: stop.signal }))
      stop.abort()
      expect(yield* Fiber.join(second)).toBe("Tool execution aborted")
      // The second edit is already over at this point, which proves that the abort ended it and
      // not the release of the lock.
      yield* Deferred.succeed(answer, undefined)
      yield* Fiber.join(first)
      expect(read("a")).toBe("ONE\ntwo\n")
    })
  })
})
