/*
 * Tests the snapshots that record a project's files so that changes can be shown and undone. A
 * typical test builds a real Git repository, records it with `track`, changes files, and then asks
 * for a patch to revert or for a description of the changes. The snapshots are in a repository of
 * their own below the data folder, which some tests read directly with Git. All tests share one
 * set of services, so the instance that a test provides is what tells the service which project it
 * works on.
 */
import { createHash } from "node:crypto"
import { existsSync, readdirSync, readFileSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs"
import { join, relative } from "node:path"
import { expect, layer } from "@effect/vitest"
import { compile } from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { at, repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import * as Hash from "@zodezidez/core/util/hash"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect, Layer, Logger } from "effect"
import { vi } from "vitest"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as Snapshot from "./index.ts"

let config: Config.Info = {}
/**
 * `config` is read when `get` is called, so a test can change the settings halfway. It has to set
 * them back, as the variable belongs to all tests.
 */
const settings = Layer.mock(Config.Service, { get: () => Effect.succeed(config) })

/**
 * The instance covers the whole worktree unless a directory narrows it. The cast lets a test give
 * only these few fields.
 */
const inProject = (worktree: string, { directory = worktree, id = "project", vcs = "git" } = {}) =>
  Effect.provideService(InstanceRef, { directory, worktree, project: { id, vcs } } as unknown as InstanceContext)

/**
 * Where the snapshots of a worktree are kept. The project's id is part of the path, so the same
 * worktree has another folder under another id.
 */
const shadow = (worktree: string, id = "project") => join(Global.Path.data, "snapshot", id, Hash.fast(worktree))

/** Every file below a folder with its content. */
const contents = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .map((path) => [path, createHash("sha1").update(readFileSync(path)).digest("hex")]),
  )

const services = compile(Snapshot.node, [[Config.node, settings]])

// Without the test services, time passes for real while Git runs. The empty list of loggers keeps
// the log out of the test output.
layer(Layer.merge(services, Logger.layer([])), { excludeTestServices: true })("Snapshot", (it) => {
  it.effect("records untracked files up to 2 MiB and names larger ones in the exclude file", () => {
    const { path, git, write } = repository({ a: "1" })
    // Keeps the ignore rules of the machine that runs the test out of the result.
    git("config", "core.excludesFile", "/dev/null")
    // 2 MiB is 2 × 1024 × 1024 = 2,097,152 bytes, so "fits" is exactly at the limit and the other
    // file one byte over it. "x.log" is small but ignored by the repository's own exclude file.
    write({
      fits: Buffer.alloc(2_097_152),
      "too [large] ": Buffer.alloc(2_097_153),
      ".git/info/exclude": "*.log",
      "x.log": "",
    })
    return Effect.gen(function* () {
      const snapshot = yield* Snapshot.Service
      const hash = yield* snapshot.track()
      const recorded = git("--git-dir", shadow(path), "ls-tree", "--name-only", hash!)
      expect(recorded.split("\n")).toEqual(["a", "fits"])
      // The user's own rule stays in front. The slash ties the added name to the root, and the
      // backslashes keep the brackets and spaces from being read as pattern syntax or trimmed.
      expect(readFileSync(join(shadow(path), "info/exclude"), "utf8")).toBe("*.log\n/too\\ \\[large]\\ \n")
      // What the snapshot doesn't have for its size alone must survive a revert.
      write({ "too [large] ": "the rest" })
      // The file is now small enough to be recorded and looks new beside the snapshot. A revert
      // deletes new files, and this one has to be spared.
      const patch = yield* snapshot.patch(hash!)
      expect(patch.files).toEqual([`${path}/too [large] `])
      yield* snapshot.revert([patch])
      expect(existsSync(join(path, "too [large] "))).toBe(true)
    }).pipe(inProject(path))
  })

  it.effect("reverts files whatever their names and wherever the instance is", () => {
    const { path, write, text } = repository({
      "app/[id].ts": "1",
      "app/i.ts": "1",
      "app/old name": "same\n",
      other: "1",
      beside: "1",
    })
    // Names that Git quotes in its output or would read as patterns or path options. As a pattern,
    // "[id].ts" also matches "i.ts", which is why the repository has a file of that name.
    const names = ["отчёт.txt", "b.txt", "[id].ts", 'a "quote".ts', "back\\slash", " blank ", ":(top)x", "new\nline"]
    write(Object.fromEntries(names.map((name) => [`app/${name}`, "before"])))
    // Lies outside "app", the instance's folder, so no step of this test may touch it.
    write({ other: "uncommitted" })
    return Effect.gen(function* () {
      const snapshot = yield* Snapshot.Service
      const hash = yield* snapshot.track()
      write(Object.fromEntries(names.map((name) => [`app/${name}`, "after"])))
      write({ "app/i.ts": "2", "app/new.txt": "new", "app/folder/new.txt": "new" })
      // A rename must appear as two files, the old name and the new one, for a revert to bring
      // back the first and delete the second.
      renameSync(join(path, "app/old name"), join(path, "app/new name"))
      const patch = yield* snapshot.patch(hash!)
      const changed = [...names, "i.ts", "new.txt", "folder/new.txt", "old name", "new name"]
      expect([...patch.files].sort()).toEqual(changed.map((name) => `${path}/app/${name}`).sort())

      // What lies beside the instance's folder is never put back.
      const both = [`${path}/beside`, `${path}/app/i.ts`]
      // "beside" is outside the instance's folder and is reported, while "i.ts" can be put back
      // and isn't.
      expect(yield* snapshot.lacking({ hash: hash!, files: both })).toEqual([both[0]])

      write({ other: "later" })
      // Leaves "i.ts" out of the files to revert, though "[id].ts" is among them. It has to stay
      // at "2", which shows that names aren't taken as patterns.
      yield* snapshot.revert([{ ...patch, files: patch.files.filter((file) => !file.endsWith("/i.ts")) }])
      for (const name of names) expect(text(`app/${name}`), name).toBe("before")
      expect([text("app/i.ts"), text("app/old name"), text("other")]).toEqual(["2", "same\n", "later"])
      for (const name of ["new.txt", "folder/new.txt", "new name"])
        expect(existsSync(join(path, "app", name))).toBe(false)

      // Unlike the revert, this names no files and puts back the whole of the instance's folder.
      // "other" still keeps its later text.
      yield* snapshot.restore(hash!)
      expect([text("app/i.ts"), text("other")]).toEqual(["1", "later"])
      expect(yield* snapshot.patch(hash!)).toEqual({ hash, files: [] })
    }).pipe(inProject(path, { directory: join(path, "app") }))
  })

  it.effect(
    "leaves the user's own repository byte for byte as it was",
    () => {
      // Windows line ends under "text=auto", a stash and a staged change give the repository state
      // that a careless Git command could alter.
      const { path, git, write, text } = repository({ a: "1\r\n", ".gitattributes": "* text=auto", gone: "1" })
      write({ a: "stashed" })
      git("stash")
      write({ a: "staged" })
      git("add", "a")
      // Taken after the test's last Git command of its own, so a difference at the end can only
      // come from the snapshots.
      const before = contents(join(path, ".git"))
      return Effect.gen(function* () {
        const snapshot = yield* Snapshot.Service
        const first = yield* snapshot.track()
        // Each round changes a file, adds one and deletes one, and the revert has to undo all
        // three.
        for (let round = 0; round < 10; round++) {
          const hash = yield* snapshot.track()
          write({ a: `${round}`, [`new ${round}`]: "" })
          rmSync(join(path, "gone"))
          yield* snapshot.revert([yield* snapshot.patch(hash!)])
          expect([text("a"), text("gone"), existsSync(join(path, `new ${round}`))]).toEqual(["staged", "1", false])
        }
        yield* snapshot.restore(first!)
        yield* snapshot.cleanup()
        // The first snapshot must still be readable after the cleanup, and the files must equal
        // it.
        expect(yield* snapshot.diff(first!)).toBe("")
        expect(contents(join(path, ".git"))).toEqual(before)
      }).pipe(inProject(path))
    },
    120_000,
  )

  it.effect("describes what changed between two snapshots, with whole files", () => {
    const { path, write } = repository({
      "app/kept": "1\n2\n3\n4\n5\n6\n",
      "app/gone": "x",
      "app/link": "x",
      other: "1",
    })
    write({ "app/binary": "\0", "app/large": "1\n" })
    return Effect.gen(function* () {
      const snapshot = yield* Snapshot.Service
      const from = yield* snapshot.track()
      // The text of "a b" looks like the heading of a Git patch and must not be taken for one.
      // "other" is outside the instance's folder and doesn't appear in the changes.
      write({ "app/kept": "one\n2\n3\n4\n5\n6\n", "app/a b": "diff --git x\n", "app/binary": "\0\0", other: "2" })
      // 5,000,001 lines of two bytes are about 10 MB. The lines are still counted, but the patch
      // is left empty.
      write({ "app/large": "2\n".repeat(5_000_001) })
      rmSync(join(path, "app/gone"))
      rmSync(join(path, "app/link"))
      // Git describes a file that became a link as a deletion and a creation. The result joins
      // both parts below a single heading, with one line added and one removed.
      symlinkSync("kept", join(path, "app/link"))
      const to = yield* snapshot.track()
      const heading = (file: string) => `Index: ${file}\n${"=".repeat(67)}\n--- ${file}\n+++ ${file}\n`
      const noEnd = "\n\\ No newline at end of file\n"
      const changes = yield* snapshot.diffFull(from!, to!)
      expect(
        changes.map(({ file, status, additions, deletions, patch }) => [file, status, additions, deletions, patch]),
      ).toEqual([
        ["app/a b", "added", 1, 0, `${heading("app/a b")}@@ -0,0 +1 @@\n+diff --git x\n`],
        ["app/binary", "modified", 0, 0, ""],
        ["app/gone", "deleted", 0, 1, `${heading("app/gone")}@@ -1 +0,0 @@\n-x${noEnd}`],
        ["app/kept", "modified", 1, 1, `${heading("app/kept")}@@ -1,6 +1,6 @@\n-1\n+one\n 2\n 3\n 4\n 5\n 6\n`],
        ["app/large", "modified", 5_000_001, 1, ""],
        ["app/link", "modified", 1, 1, `${heading("app/link")}@@ -1 +0,0 @@\n-x${noEnd}@@ -0,0 +1 @@\n+kept${noEnd}`],
      ])
      // Written after the second snapshot. With `to` given, the patch compares the two snapshots
      // and must not name this file.
      write({ "app/later": "" })
      const { files } = yield* snapshot.patch(from!, to)
      expect(files).toEqual(changes.map(({ file }) => `${path}/${file}`))
      rmSync(join(path, "app/later"))
      // Compares the first snapshot with the files as they are now. The flag lets ".*" run across
      // lines, and the end of the pattern allows no line break after the last line.
      expect(yield* snapshot.diff(from!)).toMatch(/^diff --git .*\n-1\n\+one\n.*\n\+kept\n[^\n]+$/s)
      // This is an option for Git and not a hash. Passed on as it is, it would make Git write its
      // output to that path, so the answer must be empty and the file must not appear.
      const target = join(path, "written")
      expect([
        yield* snapshot.diffFull(from!, `--output=${target}`),
        yield* snapshot.diff(`--output=${target}`),
      ]).toEqual([[], ""])
      expect(existsSync(target)).toBe(false)
    }).pipe(inProject(path, { directory: join(path, "app") }))
  })

  it.effect("describes every change, with as many whole patches as one record holds, those of edits first", () => {
    const { path, write } = repository({ "src/edited": "1\n" })
    return Effect.gen(function* () {
      const snapshot = yield* Snapshot.Service
      const from = yield* snapshot.track()
      // Each file has 8000 lines of 5 characters, and with the plus signs its patch has about
      // 48,000. Ten of them make 480,000, and an eleventh would bring it to 528,000. The numbers
      // run from 10 to 29, so that sorting by name keeps their order.
      const installed = Array.from({ length: 20 }, (_, n) => [`lib/${n + 10}`, "line\n".repeat(8000)])
      write({ ...Object.fromEntries(installed), "lib/0.lock": "x\n".repeat(300_000), "src/edited": "2\n" })
      const changes = yield* snapshot.diffFull(from!, (yield* snapshot.track())!)
      // The counts are complete even for changes whose patch is left out.
      expect(changes.map(({ additions }) => additions)).toEqual([300_000, ...installed.map(() => 8000), 1])
      const shown = changes.filter(({ patch }) => patch !== "")
      // "src/edited" comes last by name and still has its patch, so edits get their room before
      // new files. The lock file, with 900,000 characters of added lines, gets none and doesn't
      // keep the smaller files after it from theirs.
      expect(shown.map(({ file }) => file)).toEqual([...installed.slice(0, 10).map(([name]) => name), "src/edited"])
      // Counts the added lines but not the "+++" heading. As many as there are additions means
      // that the patch wasn't cut.
      for (const { patch = "", additions } of shown) expect(patch.match(/^\+(?!\+)/gm)).toHaveLength(additions)

      const text = yield* snapshot.diff(from!)
      expect(text.length).toBeLessThan(500_000)
      // The text is cut between lines: the last one is whole.
      expect(text.endsWith("\n+line")).toBe(true)
    }).pipe(inProject(path))
  })

  it.effect(
    "finds earlier snapshots after the project's identity has changed, and gets over an interrupted start",
    () => {
      const { path, write, text } = repository({ a: "1" })
      write({ a: "before" })
      return Effect.gen(function* () {
        const snapshot = yield* Snapshot.Service
        // Git doesn't take this for a repository.
        const unfinished = shadow(path, "global")
        // Lies where the first `track` wants its repository, which therefore has to be set up in
        // spite of what is there.
        writeFiles(unfinished, { HEAD: "" })
        const patch = yield* Effect.gen(function* () {
          const hash = yield* snapshot.track()
          write({ a: "after" })
          return yield* snapshot.patch(hash!)
        }).pipe(inProject(path, { id: "global" }))
        // The snapshot was taken under the id "global", and the revert under "new" has to find it
        // there. The first patch has a hash that wasn't recorded and must not keep the second from
        // being reverted.
        yield* snapshot
          .revert([{ hash: "0".repeat(40), files: [`${path}/gone`] }, patch])
          .pipe(inProject(path, { id: "new" }))
        expect(text("a")).toBe("before")
        // Looking for the snapshot must not leave a repository under the new id.
        expect(existsSync(shadow(path, "new"))).toBe(false)
      })
    },
  )

  it.effect(
    "records nothing of its own where the home is a repository, and no home as a whole",
    () => {
      const home = at(AbsolutePath.make(realpathSync(Global.Path.home)))
      const profile = join(home.path, ".config/desktop")
      vi.stubEnv("ZODEZIDEZ_PROFILE_FOLDER", profile)
      home.git("init", "--quiet")
      home.write({ "work/a": "1", ".config/shell": "1", ".config/desktop/cookies": "1" })
      const inHome = (directory: string) => inProject(home.path, { directory: join(home.path, directory), id: "home" })
      const stored = () => home.git("--git-dir", shadow(home.path, "home"), "ls-files").split("\n")
      return Effect.gen(function* () {
        const snapshot = yield* Snapshot.Service
        // The first is the home itself and the second the folder above it. Either would take in
        // the whole home, so no snapshot is made.
        for (const directory of ["", ".."]) expect(yield* snapshot.track().pipe(inHome(directory))).toBeUndefined()

        const hash = yield* snapshot.track().pipe(inHome("work"))
        home.write({ "work/a": "2" })
        yield* snapshot.revert([yield* snapshot.patch(hash!).pipe(inHome("work"))]).pipe(inHome("work"))
        expect(home.text("work/a")).toBe("1")
        // Asks for snapshots of the very folders that hold the profile, the data and the state.
        for (const directory of [
          ".config",
          relative(home.path, Global.Path.data),
          relative(home.path, Global.Path.state),
        ])
          yield* snapshot.track().pipe(inHome(directory))
        // The cookies and everything from the data and state folders are absent, though the
        // instances were placed right there. The ordinary file in ".config" is recorded.
        expect(stored()).toEqual([".config/shell", "work/a"])

        // A repository that itself lies in the data folder is recorded as usual. What is left out
        // are the program's folders inside a worktree, not a worktree inside them.
        const inside = join(Global.Path.data, "worktree")
        renameSync(repository({ a: "1" }).path, inside)
        const before = yield* snapshot.track().pipe(inProject(inside))
        writeFiles(inside, { a: "2" })
        expect((yield* snapshot.patch(before!).pipe(inProject(inside))).files).toEqual([`${inside}/a`])
      }).pipe(
        Effect.ensuring(
          Effect.sync(() => {
            // Runs after a failure too. The variable and the home's repository would otherwise
            // still be there for the tests that follow.
            vi.unstubAllEnvs()
            rmSync(join(home.path, ".git"), { recursive: true })
          }),
        ),
      )
    },
    120_000,
  )

  it.effect("takes no snapshots where nobody wants or can have them", () => {
    const { path, write, text } = repository({ a: "1" })
    return Effect.gen(function* () {
      const snapshot = yield* Snapshot.Service
      expect(yield* snapshot.track().pipe(inProject(path, { vcs: "none" }))).toBeUndefined()
      config = { snapshot: false }
      expect(yield* snapshot.track().pipe(inProject(path))).toBeUndefined()
      // Neither attempt may even create the repository.
      expect(existsSync(shadow(path))).toBe(false)
      config = {}
      const hash = yield* snapshot.track().pipe(inProject(path))
      write({ a: "2" })
      const patch = yield* snapshot.patch(hash!).pipe(inProject(path))
      // Turned off after the patch was made: the revert then does nothing, and the file keeps its
      // "2".
      config = { snapshot: false }
      yield* snapshot.revert([patch]).pipe(inProject(path))
      expect(text("a")).toBe("2")
    }).pipe(Effect.ensuring(Effect.sync(() => (config = {}))))
  })
})
