/*
 * Runs the rollback against real temporary folders and compares what is on the disk afterwards.
 * Small builders make message parts shaped like the records of the agent's tools; `rollBack` turns
 * them into changes through `toServerMessage` and `toolChanges`, as a list ordered oldest first,
 * and hands them to `rollBackFiles`. The folder's files must therefore hold what the last recorded
 * change left, unless a case is about a file that has changed since. Diff parsing and path
 * resolution are tested directly, and the full disk in a program of its own.
 */
import { readdirSync, readFileSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "@zodezidez/core/testing/small-disk"
import { fileDiff } from "@zodezidez/core/util/file-diff"
import { expect, it } from "vitest"
import { toServerMessage } from "../model/chat-message.ts"
import { filesOfDiff, patchForTarget } from "./git-patch.ts"
import { cancelledText } from "./not-restored.ts"
import { rollBackFiles } from "./rollback.ts"
import { recordedPath } from "./target-path.ts"
import { toolChanges } from "./tool-changes.ts"

/**
 * One hunk that replaces the first line, so neither text may hold a line feed. A carriage return
 * at the end of a text makes the line end in CRLF.
 */
const patch = (file: string, before: string, after: string) =>
  `Index: ${file}\n=====\n--- ${file}\n+++ ${file}\n@@ -1,1 +1,1 @@\n-${before}\n+${after}\n`
const tool = (name: string, metadata: object, input = {}) => ({ type: "tool", tool: name, state: { input, metadata } })
/**
 * With `exists` false the change counts as an addition, and `content` is what the file must still
 * hold to be removed. With true it counts as a replacement, which gives nothing to restore from.
 */
const write = (filepath: string, exists = false, content = "x") => tool("write", { filepath, exists }, { content })
const edit = (file: string, before: string, after: string) =>
  tool("edit", { filediff: { file, additions: 1, deletions: 1, patch: patch(file, before, after) } })

const created = (file: string, text: string) => ({ file, ...fileDiff(file, "", text) })

/**
 * The paths in `complete` are real paths, so cutting off `root` works only if `root` is a real
 * path itself. They are sorted because files are undone concurrently and finish in no fixed order.
 */
const rollBack = async (root: string, parts: object[], diff = "") => {
  const { count, complete } = await rollBackFiles(root, toolChanges([toServerMessage({ parts })]), diff, () => {})
  return { count, complete: [...complete].map((path) => path.slice(root.length + 1)).sort() }
}
const read = (root: string, name: string) => readFileSync(join(root, name), "utf8")

it("undoes edits newest first, and leaves a file that has changed since", async () => {
  const root = temporaryFolder({
    'мой "файл".sql': "++ c\r\n",
    "mine.txt": "user\n",
    "old.txt": "x",
    "both.txt": "b\n",
    "d/new.txt": "x",
    "d/made.txt": "a\n++b",
    "d/edited.txt": "b\n",
    ".env": "KEY=user's",
    "filled.txt": "a\nuser\n",
  })
  // The name needs quoting, and in a patch the lines "-- a" and "++ c" become "--- a" and "+++ c",
  // which look like file headers. Going back newest first, "++ c" turns into "b" and then into "--
  // a".
  const file = join(root, 'мой "файл".sql')
  const { patch } = created("new.txt", "x")
  // `filePath` takes precedence over `relativePath` when both are recorded.
  const added = { type: "add", filePath: join(root, "d/new.txt"), relativePath: `${root.slice(1)}/d/new.txt`, patch }
  const { count, complete } = await rollBack(root, [
    edit(file, "-- a\r", "b\r"),
    edit(file, "b\r", "++ c\r"),
    edit(join(root, "mine.txt"), "a", "b"),
    write(join(root, "old.txt"), true),
    // What it was like before the first of these is not known.
    write(join(root, "both.txt"), true),
    edit(join(root, "both.txt"), "a", "b"),
    write(join(root, "d")),
    tool("apply_patch", { files: [added] }),
    tool("edit", { filediff: created(join(root, "d/made.txt"), "a\n++b") }),
    write(join(root, "d/edited.txt"), false, "a\n"),
    edit(join(root, "d/edited.txt"), "a", "b"),
    write(join(root, ".env"), false, "KEY="),
    tool("edit", { filediff: created(join(root, "filled.txt"), "a\n") }),
  ])
  // The patch for mine.txt expects "b" but finds "user", so it is skipped. For old.txt there is no
  // patch at all.
  expect([readFileSync(file, "utf8"), read(root, "mine.txt"), read(root, "old.txt")]).toEqual([
    "-- a\r\n",
    "user\n",
    "x",
  ])
  // The five are the quoted file, both.txt and the three files in d. The folder d was recorded as
  // a written file, but directories are not removed.
  expect([readdirSync(join(root, "d")), count]).toEqual([[], 5])
  // both.txt is counted but not complete: one of its two changes was taken back, and the
  // replacement before it can't be.
  expect(complete).toEqual(["d/edited.txt", "d/made.txt", "d/new.txt", 'мой "файл".sql'])
  expect(readdirSync(root).sort()).toEqual([
    ".env",
    "both.txt",
    "d",
    "filled.txt",
    "mine.txt",
    "old.txt",
    'мой "файл".sql',
  ])
  // Both were created by the agent, but hold more than it wrote, so removing them would lose the
  // user's text.
  expect([read(root, ".env"), read(root, "filled.txt")]).toEqual(["KEY=user's", "a\nuser\n"])
})

it("works below a repository's root, and leaves what the server has finished", async () => {
  const { path } = repository({ "app/a.txt": "b\n", "app/was deleted.txt": "x", "app/done.txt": "b\n" })
  const root = join(path, "app")
  const diff = ["was deleted.txt", "done.txt"].map(
    (name) => `diff --git a/app/${name} b/app/${name}\nnew file mode 100644\n`,
  )
  // Each of these changes would fit its file. What keeps the last two files as they are is that
  // the server's diff names them, with paths from the repository's root and not from app.
  const parts = [
    edit(join(root, "a.txt"), "a", "b"),
    edit(join(root, "done.txt"), "a", "b"),
    write(join(root, "was deleted.txt")),
  ]
  await rollBack(root, parts, diff.join(""))
  expect(["a.txt", "done.txt", "was deleted.txt"].map((name) => read(root, name))).toEqual(["a\n", "b\n", "x"])
})

it("touches nothing outside the project, also behind a link", async () => {
  const [root, outside] = [temporaryFolder({}), temporaryFolder({ "a.txt": "b\n" })]
  symlinkSync(outside, join(root, "link"))
  // An absolute path outside, an absolute one through the link, and a relative one through the
  // link. The edit would fit a.txt, so the unchanged "b" shows that it was not applied.
  const files = [join(outside, "a.txt"), join(root, "link/a.txt"), "link/a.txt"]
  expect(
    await rollBack(
      root,
      files.flatMap((file) => [write(file), edit(file, "a", "b")]),
    ),
  ).toMatchObject({ count: 0 })
  expect(read(outside, "a.txt")).toBe("b\n")
})

it("reads quoted and renamed names, and refuses a patch of two files", () => {
  // The octal escapes are the UTF-8 bytes of "я". The line starting with "+diff" is content, not a
  // header, so x is not among the names, while a rename yields both its old and its new name.
  const diff =
    'diff --git "a/\\321\\217 \\"b" "b/\\321\\217 \\"b"\n+diff --git a/x b/x\ndiff --git a/a b/bc\nrename from a\nrename to bc\n'
  expect(filesOfDiff(diff)).toEqual(['я "b', "a", "bc"])
  expect(patchForTarget("a", patch("a", "1", "2") + patch("b", "1", "2"))).toBeUndefined()
})

it.each([
  ["win32", "C:\\work\\repo\\app", "work/repo/app/a.ts", "C:\\work\\repo\\app\\a.ts"],
  ["win32", "C:\\work\\repo\\app", "work/repo/lib/a.ts", undefined],
  ["win32", "C:\\work\\repo\\app", "app/a.ts", "C:\\work\\repo\\app\\a.ts"],
  ["linux", "/a/src/app", "src/lib/a.ts", "/a/src/app/src/lib/a.ts"],
] as const)("on %s in %s, %s is %s", (platform, root, name, expected) => {
  // Cutting four characters, the separator and "app", off the root gives the repository's top
  // level. In the second row the name lies in the repository but beside the project, hence
  // undefined; on Linux a similar name is just joined to the root.
  expect(recordedPath(root, { topLevel: root.slice(0, -4), prefix: "app/" }, name, platform)).toBe(expected)
})

it.skipIf(!hasSmallDisk)(`changes nothing when the disk is full (${NO_SMALL_DISK})`, () => {
  // At first large.txt keeps its 5 bytes and new.txt is there, although its removal alone needs no
  // space: one failure cancels the whole rollback. With space again, 10,000 lines of 5 bytes
  // return and new.txt goes.
  expect(runOnSmallDisk(join(import.meta.dirname, "../testing/full-disk-rollback.ts"))).toEqual([
    { error: cancelledText(["large.txt"]), length: 5, isNewThere: true },
    { error: "", length: 50_000, isNewThere: false },
  ])
})
