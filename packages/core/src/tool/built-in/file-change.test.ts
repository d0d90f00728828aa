/*
 * Tests the tools that change files on real folders: first what write, edit and apply_patch have
 * in common, then what is special to each. A test sets up a project with files, rules and an
 * answer, calls a tool by its name, and compares the answer of the tool, the files on disk, the
 * permissions requested and the set of files reported as written. Some tests change the disk while
 * a request is open, or start calls in reverse, to check that a change rests on the current file
 * and keeps its place in the order.
 */
import { execFileSync } from "node:child_process"
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { describe, expect } from "vitest"
import * as Permission from "../../permission.ts"
import { folderWith, project, rule } from "../../testing/tools.ts"

/**
 * Without lines this gives a patch of only its first and last marker, which is the case of the
 * empty patch below.
 */
const patch = (...lines: ReadonlyArray<string>) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
})

// Each of the three inputs turns "old" and a line break into "new" and a line break, so the same
// expectations hold for all the tools.
describe.each([
  { tool: "write", input: (path: string) => ({ path, content: "new\n" }), refusal: "Unable to write" },
  { tool: "edit", input: (path: string) => ({ path, oldString: "old", newString: "new" }), refusal: "Unable to edit" },
  {
    tool: "apply_patch",
    input: (path: string) => patch(`*** Update File: ${path}`, "@@", "-old", "+new"),
    refusal: "Unable to apply patch at",
  },
])("$tool", ({ tool, input, refusal }) => {
  it.live("asks before it changes a file, keeps its mark, and reports it", () =>
    Effect.gen(function* () {
      // The file begins with a byte order mark that no input mentions. It must survive even write,
      // which replaces the whole content.
      const { call, read, path, asked, requested, written } = yield* project({ a: "\uFEFFold\n" })
      const outside = folderWith({ b: "old\n" })
      const b = join(outside, "b")
      yield* call(tool, input(path("a")))
      yield* call(tool, input(b))
      expect([read("a"), readFileSync(b, "utf8")]).toEqual(["\uFEFFnew\n", "new\n"])
      // A file inside the project is named relative to it, even though the path was given in full.
      // For the file outside, the directory is asked about first and then the file by its full
      // path.
      expect(requested()).toEqual(["edit a", `external_directory ${outside}/*`, `edit ${b}`])
      expect(asked[0]).toMatchObject({ save: ["*"], source: { type: "tool", messageID: "msg_1", callID: "call_1" } })
      expect(written()).toEqual(new Set([path("a"), b]))
    }),
  )

  it.live("changes nothing that it may not", () =>
    Effect.gen(function* () {
      // Editing the pipe is allowed by rule, so its refusal has to come from what it is and not
      // from a missing permission.
      const rules = [rule("deny", "edit", "denied"), rule("allow", "edit", "pipe")]
      const { call, read, path, written } = yield* project({ a: "old\n", denied: "old\n" }, { rules, answer: "reject" })
      // The path out/b looks as if it were inside the project, but the link leads to another
      // folder.
      symlinkSync(folderWith({ b: "old\n" }), path("out"))
      execFileSync("mkfifo", [path("pipe")])
      // These four come back as an ordinary answer of the tool that the model can read.
      for (const name of ["denied", "../a", "out/b", "pipe"]) expect(yield* call(tool, input(name))).toContain(refusal)
      // A refusal by the user is no such answer. It arrives as a defect, which ends the call, and
      // is caught here only to look at it.
      const declined = yield* Effect.catchDefect(call(tool, input("a")), Effect.succeed)
      expect(declined).toBeInstanceOf(Permission.DeclinedError)
      expect(["a", "denied", "out/b"].map(read)).toEqual(["old\n", "old\n", "old\n"])
      // The set is empty, not undefined: the tools know that they have changed nothing.
      expect(written()).toEqual(new Set())
    }),
  )
})

it.live.each([
  { bash: "ask" as const, asked: ["edit a", "edit .git/config", "edit .git/config"] },
  { bash: "allow" as const, asked: ["edit a"] },
  { bash: "deny" as const, asked: ["edit a"], refusal: "Unable to write .git/config" },
])("a change that decides what runs takes what a command takes: $bash", ({ bash, asked, refusal }) =>
  Effect.gen(function* () {
    const { call, requested } = yield* project(
      {},
      { rules: [rule("ask", "edit"), rule(bash, "bash")], answer: "always" },
    )
    // The lasting answer for "a" also covers "b". The file .git/config follows the rule for bash
    // instead: with "ask" both writes to it are requested, with "allow" neither is, and with
    // "deny" both are refused without a request.
    for (const path of ["a", "b", ".git/config", ".git/config"]) {
      const answer = yield* call("write", { path, content: "" })
      // Only the path that begins with a dot can be refused, and only in the case that has a
      // refusal. Everything else has to succeed.
      expect(answer).toContain((path.startsWith(".") && refusal) || "successfully")
    }
    expect(requested()).toEqual(asked)
  }),
)

it.live.each([
  { about: "a file that was changed", path: "a", says: "File changed after permission approval" },
  { about: "a folder that leads elsewhere", path: "new/b", says: "Unable to write new/b" },
])("writes nothing over $about while the user was asked", ({ path: target, says }) =>
  Effect.gen(function* () {
    // With the answer "none" the request stays open until the test replies, which leaves time to
    // change the disk.
    const { call, path, read, nextRequest, permission } = yield* project(
      { a: "old", "hooks/b": "old" },
      { answer: "none" },
    )
    const writing = yield* Effect.forkChild(call("write", { path: target, content: "mine" }))
    // The tool must have reached its request before the files change; otherwise it would simply
    // see the new state from the start.
    const { id } = yield* nextRequest
    writeFileSync(path("a"), "theirs")
    // The folder "new" did not exist when the call began. Now it leads into "hooks", where a
    // careless write to new/b would replace hooks/b.
    symlinkSync("hooks", path("new"))
    yield* permission.reply({ requestID: id, reply: "once" })
    expect(yield* Fiber.join(writing)).toContain(says)
    expect([read("a"), read("hooks/b")]).toEqual(["theirs", "old"])
  }),
)

it.live("write creates a file with its folders", () =>
  Effect.gen(function* () {
    // This is an effect, so each yield below runs the call anew: the first creates the file, the
    // second overwrites it.
    const write = (yield* project()).call("write", { path: "new/a", content: "" })
    expect([yield* write, yield* write]).toEqual(["Created file successfully: new/a", "Wrote file successfully: new/a"])
  }),
)

// A case without "after" expects the file to stay as it was. The cases cover text that a pattern
// replacement would expand, such as "$&", a search across CRLF, matches that could overlap, and a
// file that is not valid UTF-8.
it.live.each([
  { before: "foo\n", oldString: "foo", newString: "$&-$1", after: "$&-$1\n", says: "1\n```diff\n-foo\n+$&-$1\n```" },
  {
    before: "0\na\r\nb\r\n",
    oldString: "a\nb",
    newString: "c\nd",
    after: "0\nc\r\nd\r\n",
    says: "Edited file successfully: a",
  },
  { before: "  a\n  b\n", oldString: "a\n", newString: "", after: "  b\n", says: "Replacements: 1" },
  { before: "a\n\nb\n", oldString: "a\n\n", newString: "a\n  \n", after: "a\n  \nb\n", says: "Edited file" },
  { before: "aaaaa", oldString: "aa", newString: "b", replaceAll: true, after: "bba", says: "Replacements: 2" },
  { before: "a", oldString: "a", newString: "b\n".repeat(6), after: "b\n".repeat(6), says: "+b\n+...\n```" },
  { before: "a a", oldString: "a", newString: "b", says: "Found multiple exact matches" },
  { before: "a b", oldString: "a  b", newString: "b", says: "Could not find oldString" },
  { before: "a", oldString: "a", newString: "a", says: "No changes to apply" },
  { before: "a", oldString: "", newString: "b", says: "oldString must not be empty" },
  { before: Buffer.from([0x61, 0xff]), oldString: "a", newString: "b", says: "Unable to edit a" },
])("edit: $says", ({ before, after = before, says, ...input }) =>
  Effect.gen(function* () {
    const { call, path } = yield* project({ a: before })
    expect(yield* call("edit", { path: "a", ...input })).toContain(says)
    // Bytes are compared and not text, so a changed line ending or a damaged byte would show.
    expect(readFileSync(path("a"))).toEqual(Buffer.from(after))
  }),
)

it.live("the calls of one answer change a file in the order in which they were given", () =>
  Effect.gen(function* () {
    const { call, read, path } = yield* project({ a: "0", b: "0" })
    symlinkSync("a", path("link"))
    const edit = (path: string, oldString: string, newString: string) => call("edit", { path, oldString, newString })
    const patched = call(
      "apply_patch",
      patch("*** Update File: link", "@@", "-0", "+1", "*** Update File: b", "@@", "-0", "+1"),
    )
    // Through the link, "a" goes from 0 to 1 by the patch and then to 2, and "b" does the same.
    // Each edit finds its text only if the call before it is done. The edit that looks for "7"
    // fails, and must not hold up those behind it.
    const calls = [
      patched,
      edit("a", "7", "8"),
      call("bash", { command: "true" }),
      edit("link", "1", "2"),
      edit("b", "1", "2"),
    ]
    // Whoever is given first may be the last to begin.
    yield* Effect.all(calls.toReversed(), { concurrency: "unbounded" })
    // The line breaks come from the patch, which ends the changed line with one although the files
    // had none.
    expect([read("a"), read("b")]).toEqual(["2\n", "2\n"])
  }),
)

describe("apply_patch", () => {
  it.live("adds, updates and deletes after one approval", () =>
    Effect.gen(function* () {
      const { settle, read, requested, path } = yield* project({ b: "one\r\ntwo\r\n\r\n", c: "gone\n" })
      // The second part has no line to look for, so its line goes to the end of the file, behind
      // the blank line. The new lines take the CRLF of the file.
      const update = ["*** Update File: b", "@@", " one", "-two", "+2", "@@", "+end"]
      // The lone "+" stands for the break at the end of new/a and adds no blank line: the file is
      // "a" with one break and counts one addition.
      const { result, output } = yield* settle(
        "apply_patch",
        patch("*** Add File: new/a", "+a", "+", ...update, "*** Delete File: c"),
      )
      expect(result.value).toBe("Applied patch sequentially:\nA new/a\nM b\nD c")
      expect([read("new/a"), read("b"), existsSync(path("c"))]).toEqual(["a\n", "one\r\n2\r\n\r\nend\r\n", false])
      // One request names all three files, so the user decides about the patch as a whole.
      expect(requested()).toEqual(["edit new/a b c"])
      expect(output?.structured).toMatchObject({
        files: [
          { file: "new/a", status: "added", additions: 1, deletions: 0 },
          { file: "b", status: "modified", additions: 2, deletions: 1 },
          { file: "c", status: "deleted", additions: 0, deletions: 1 },
        ],
      })
    }),
  )

  it.live("deletes a link, not the file behind it, and keeps a blank last line", () =>
    Effect.gen(function* () {
      const { call, read, path, directory, requested } = yield* project({ a: "old\n\n" })
      symlinkSync("a", path("link"))
      // The request names the link and the file separately. Only the link may vanish: if the
      // deletion followed it, the update of "a" would have nothing to change.
      yield* call("apply_patch", patch("*** Delete File: link", "*** Update File: a", "@@", "-old", "+new"))
      expect([readdirSync(directory), read("a"), requested()]).toEqual([["a"], "new\n\n", ["edit link a"]])
    }),
  )

  // In the cases below this valid addition stands before a part that fails, to show whether it was
  // carried out.
  const add = ["*** Add File: new", "+new"]
  // A file to delete that isn't there, or a line that isn't found, is noticed before the first
  // write, so "new" is not created. Adding ./a over the existing file fails only while the patch
  // is being applied, so "new" stays and the message names it.
  it.live.each([
    { input: { patchText: " " }, says: "patchText is required" },
    { input: patch(), says: "patch rejected: empty patch" },
    { input: patch("x"), says: "apply_patch verification failed: Error: Invalid patch line: x" },
    { input: patch("*** Update File: a", "*** Move to: b", "@@"), says: "apply_patch moves are not supported yet" },
    { input: patch(...add, "*** Delete File: missing"), says: "Unable to apply patch at missing" },
    { input: patch(...add, "*** Update File: a", "@@", "-other"), says: "Unable to apply patch at a" },
    {
      input: patch(...add, "*** Add File: ./a", "+b"),
      says: "Patch partially applied before failing at ./a. Applied: new",
      applied: ["new"],
    },
  ])("fails: $says", ({ input, says, applied = [] }) =>
    Effect.gen(function* () {
      const { call, read, path, directory, written } = yield* project({ a: "a\n" })
      expect(yield* call("apply_patch", input)).toBe(says)
      expect([read("a"), readdirSync(directory)]).toEqual(["a\n", ["a", ...applied]])
      // What is reported as written has to match what really reached the disk, even for a patch
      // that stopped halfway.
      expect(written()).toEqual(new Set(applied.map(path)))
    }),
  )
})
