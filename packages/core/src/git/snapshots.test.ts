/*
 * Runs the Git service against real projects on disk, and checks the correction of single index
 * entries on its own. Most tests go through `recorded`, which finds the project's repository,
 * seeds a snapshot repository from it and returns helpers bound to the two. A test then captures a
 * tree, changes files, captures again, and compares or restores by the tree ids. The seed is taken
 * once, inside `recorded`, so index flags and commits that a test wants seeded have to come before
 * that call. Tests that write the global Git configuration delete it at their end, since its path
 * comes from the environment of the process.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs"
import { join } from "node:path"
import { describe, expect, it, layer } from "@effect/vitest"
import { AbsolutePath, type RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import { vi } from "vitest"
import { compile } from "../effect/layer-node.ts"
import * as Git from "../git.ts"
import { type Files, repository, temporaryFolder, writeAtOnce } from "../testing/git-repository.ts"
import * as MovedIn from "./moved-in.ts"
import { correction } from "./snapshot-seed.ts"

/**
 * A cast without any check, so names such as "a/.." reach the service just as they are written.
 */
const paths = (...names: ReadonlyArray<string>) => names as unknown as ReadonlyArray<RelativePath>

/** A project with a snapshot repository, and what a test wants to do with the two. */
const recorded = Effect.fnUntraced(function* (project: ReturnType<typeof repository>, limit?: number) {
  const git = yield* Git.Service
  // The assertion holds as long as the test's project is a repository that `discover` can find.
  const source = (yield* git.repo.discover(project.path))!
  const gitDirectory = AbsolutePath.make(join(temporaryFolder(), "snapshot"))
  // With a seed, the new repository borrows the project's objects and begins with a corrected copy
  // of its index.
  const snapshots = yield* git.repo.create({ worktree: project.path, gitDirectory, seed: source })
  // Without scopes the whole worktree is looked at. With scopes, changes elsewhere stay unnoticed,
  // and the tree holds those files as they were last recorded.
  const capture = (...scopes: ReadonlyArray<string>) =>
    git.tree.capture({
      repository: snapshots,
      scopes: paths(...(scopes.length === 0 ? ["."] : scopes)),
      ignores: source,
      maximumUntrackedFileBytes: limit,
    })
  // A restore takes a tree for each path, here the same one. Naming a path that the tree lacks
  // asks for the file to be deleted.
  const plan = (tree: Git.TreeID, ...names: ReadonlyArray<string>) =>
    new Map(paths(...names).map((name) => [name, tree]))
  const restore = (tree: Git.TreeID, ...names: ReadonlyArray<string>) =>
    git.tree.restore({ repository: snapshots, files: plan(tree, ...names) })
  const files = (from: Git.TreeID, to: Git.TreeID) => git.tree.files({ repository: snapshots, from, to })
  return { git, source, snapshots, capture, plan, restore, files }
})

describe("an entry taken over from the project's index", () => {
  // The object has three characters, so a removal line carries three zeros. The space in the path
  // shows that it is the tab that ends the other fields.
  const entry = { mode: "100644", object: "abc", stage: "0", path: "a b" }
  // The numbers are the size of the file and that of its object. With 12 and 10 the file is within
  // four times the object, so the same mode and object are written again, but without the file
  // times that would let Git skip reading. 5000 is more than 4 × 130 = 520, so the entry is
  // removed. Stage 2 leads to removal before any size is compared.
  it.each([
    ["stays when the object is the file", entry, 10, 10, ""],
    ["stays when there is no file to compare", entry, undefined, undefined, ""],
    ["is read again when the object has other line endings", entry, 12, 10, "100644 abc\ta b\0"],
    ["goes when the object only stands for a large file", entry, 5000, 130, "0 000\ta b\0"],
    ["goes when it is part of a conflict", { ...entry, stage: "2" }, 10, 10, "0 000\ta b\0"],
  ])("%s", (_, given, file, stored, expected) => {
    // `isDoubtful` keeps its default of false here. Flags, filters and recent changes, which set
    // it, come up below with real repositories.
    expect(correction(given, file, stored)).toBe(expected)
  })
})

// The tests share one Git service. Leaving out the test services keeps the real clock; with a test
// clock, `Effect.sleep` would wait until somebody moved it on.
layer(compile(Git.node), { excludeTestServices: true })((it) => {
  it.effect("restores one file and leaves those alone that its name would match as a pattern", () =>
    Effect.gen(function* () {
      // As a pattern, `[id].ts` matches `i.ts`, and `:(top)x` means `x` at the top of the
      // worktree. Git also quotes names with quotation marks or Cyrillic letters in output that
      // isn't separated by NUL.
      const project = repository({ "[id].ts": "1", "i.ts": "1", "отчёт.txt": "1", ":(top)x": "1" })
      const { capture, restore, files } = yield* recorded(project)
      const before = yield* capture()
      project.write({ "[id].ts": "2", "i.ts": "2", "отчёт.txt": "2", ":(top)x": "2", 'new "file"': "2" })
      const after = yield* capture()
      expect(new Set(yield* files(before, after))).toEqual(
        new Set(["[id].ts", "i.ts", "отчёт.txt", ":(top)x", 'new "file"']),
      )
      // `i.ts` isn't asked for and has to stay at "2", which fails if `[id].ts` is taken for a
      // pattern. `new "file"` is not in `before`, so restoring it means deleting it.
      yield* restore(before, "[id].ts", "отчёт.txt", ":(top)x", 'new "file"')
      expect(["[id].ts", "i.ts", "отчёт.txt", ":(top)x"].map(project.text)).toEqual(["1", "2", "1", "1"])
      expect(existsSync(join(project.path, 'new "file"'))).toBe(false)

      const restored = yield* capture()
      project.write({ "[id].ts": "3", "i.ts": "3" })
      // Both files hold "3" by now, but the scope names one of them. A scope read as a pattern
      // would bring `i.ts` into the list as well.
      expect(yield* files(restored, yield* capture("[id].ts"))).toEqual(["[id].ts"])
    }),
  )

  it.effect("starts with what the files hold, also when they changed as the project's index was written", () =>
    Effect.gen(function* () {
      const project = repository({ file: "1" })
      // The old and the new content are both one byte long, so sizes can't tell them apart. The
      // recent change time makes the entry doubtful, and `correction` then writes it without file
      // times, so that the capture reads the file.
      writeAtOnce(project, "file", "2")
      const { capture, restore } = yield* recorded(project)
      const first = yield* capture()
      project.write({ file: "3" })
      yield* restore(first, "file")
      expect(project.text("file")).toBe("2")
    }),
  )

  it.effect("keeps out what the project ignores and what is too large", () =>
    Effect.gen(function* () {
      // `grows.txt` is part of the project from the start, which matters once it outgrows the
      // limit.
      const project = repository({ ".gitignore": "*.env\n", "grows.txt": "" })
      project.write({
        "[a].env": "secret",
        ":a.env": "secret",
        "fits.txt": "x".repeat(100),
        "large.txt": "x".repeat(101),
      })
      // The limit is inclusive: 100 bytes are recorded, 101 are not.
      const { git, source, snapshots, capture, files } = yield* recorded(project, 100)
      const first = yield* capture()
      // Lists the index of the snapshot repository, not the project's, because of `--git-dir`.
      const listing = () => project.git("--git-dir", snapshots.gitDirectory, "ls-files").split("\n")
      expect(listing()).toEqual([".gitignore", "fits.txt", "grows.txt"])

      // At 200 bytes the file is over the limit of 100, yet it is recorded, because the limit
      // concerns files that are not tracked yet.
      project.write({ "grows.txt": "x".repeat(200) })
      expect(yield* files(first, yield* capture())).toEqual(["grows.txt"])
      // `fits.txt` is in the snapshot index already and becomes ignored now. It has to leave the
      // index, and it doesn't count as skipped, which is for files left out by size.
      project.write({ ".gitignore": "*.env\nfits.txt\n", "fits.txt": "changed" })
      const { skipped } = yield* git.index.refresh({
        repository: snapshots,
        scope: "." as RelativePath,
        ignores: source,
        maximumUntrackedFileBytes: 100,
      })
      expect(skipped).toEqual(["large.txt"])
      expect(listing()).toEqual([".gitignore", "grows.txt"])

      const ignored = yield* git.index.ignored({ repository: source, paths: paths("grows.txt", "[a].env", ":a.env") })
      expect(ignored).toEqual(new Set(["[a].env", ":a.env"]))
      // When no path is ignored the answer is an empty set, not an error.
      expect(yield* git.index.ignored({ repository: source, paths: paths("grows.txt") })).toEqual(new Set())
    }),
  )

  it.effect("brings files back byte for byte, whatever the project or the user has Git convert", () =>
    Effect.gen(function* () {
      const project = repository({ ".gitattributes": "*.txt text=auto\n*.id ident\n" })
      project.git("config", "core.autocrlf", "true")
      // Each conversion has a file to spoil: `core.autocrlf` the `.md` files, `text=auto` the
      // mixed line endings, and `ident` the text between the dollar signs. The bytes of
      // `cyrillic.md` are not valid UTF-8, so passing them through a string would lose them.
      const contents: Files = {
        "windows.md": "a\r\nb\r\n",
        "unix.md": "a\nb\n",
        "mixed.txt": "a\r\nb\n",
        "keyword.id": "$Id: mine $\n",
        "cyrillic.md": Buffer.from([0xcf, 0xf0, 0xe8, 0x0d, 0x0a]),
      }
      project.write(contents)
      // The project's objects now hold converted content. `windows.md` has 6 bytes on disk and 4
      // in its object; 6 is not more than 4 × 4, so the seed keeps the entry but has the file read
      // again.
      project.git("add", "--all")
      project.git("commit", "--quiet", "--message", "second")
      const { capture, restore } = yield* recorded(project)
      const before = yield* capture()
      const names = Object.keys(contents)
      for (const name of names) project.write({ [name]: "changed\n" })
      // Brings the snapshot index up to the changed files, so that the restore has to write the
      // old content anew.
      yield* capture()
      yield* restore(before, ...names)
      for (const name of names) expect(project.read(name), name).toEqual(Buffer.from(contents[name]!))
    }),
  )

  it.effect("holds what the files hold, whatever the user has told Git of them", () =>
    Effect.gen(function* () {
      const original = { ".gitattributes": "*.env filter=hide\n", assumed: "1", skipped: "1", "sparse/file": "1" }
      const project = repository(original)
      // The filter replaces six letters by six others, so `KEY=secret` and its object both have 10
      // bytes. The sizes agree, and the `filter` attribute is what marks the entry as doubtful.
      project.git("config", "filter.hide.clean", "sed s/secret/xxxxxx/")
      project.write({ "local.env": "KEY=secret" })
      project.git("add", "--all")
      project.git("commit", "--quiet", "--message", "second")
      // With these flags `ls-files -v` prints a letter other than "H", from which the seed knows
      // that the project's Git doesn't look at the files.
      project.git("update-index", "--assume-unchanged", "assumed")
      project.git("update-index", "--skip-worktree", "skipped", "sparse/file")
      // To the project's Git this file isn't missing, because of the flag. The seed removes its
      // entry, so the first state doesn't contain it.
      rmSync(join(project.path, "sparse"), { recursive: true })
      // Four bytes against the one that is stored is just not more than 4 × 1, so these entries
      // are corrected and not removed.
      project.write({ assumed: "mine", skipped: "mine" })
      // Both settings also reach commands in the snapshot repository, whose own configuration has
      // to outweigh them. With `core.ignoreStat`, Git would mark the entries it updates as
      // unchanged from then on.
      project.git("config", "--global", "core.ignoreStat", "true")
      project.git("config", "--global", "core.trustctime", "false")
      yield* Effect.gen(function* () {
        const { snapshots, capture, restore, files } = yield* recorded(project)
        const names = ["assumed", "local.env", "skipped", "sparse/file"]
        const texts = () => names.slice(0, 3).map(project.text)
        // An effect is a description that can run more than once. It ends with the files as it
        // found them, so the second run starts from the same state.
        const turn = Effect.gen(function* () {
          const before = yield* capture()
          for (const name of names) project.write({ [name]: "theirs" })
          const after = yield* capture()
          // The order counts here: `names` is sorted as the service returns the paths.
          expect(yield* files(before, after)).toEqual(names)
          yield* restore(before, ...names)
          expect([...texts(), existsSync(join(project.path, "sparse/file"))]).toEqual([
            "mine",
            "KEY=secret",
            "mine",
            false,
          ])
          return before
        })
        const before = yield* turn

        // As an earlier version has left it.
        const config = join(snapshots.gitDirectory, "config")
        // Without this line the configuration no longer contains the whole `trust` block, which is
        // what `upgrade` looks for.
        writeFileSync(config, readFileSync(config, "utf8").replace(/\tignoreStat.*\n/, ""))
        // Sets the flag in the snapshot repository's own index, where it would hide the next
        // change to this file.
        project.git("--git-dir", snapshots.gitDirectory, "update-index", "--assume-unchanged", "assumed")
        // Equal content gives an equal tree id, so this also shows that nothing was lost on the
        // way.
        expect(yield* turn).toBe(before)
      }).pipe(Effect.ensuring(Effect.sync(() => rmSync(process.env.GIT_CONFIG_GLOBAL!))))
    }),
  )

  it.effect("sees a change that leaves a file's length and time as they were", () =>
    Effect.gen(function* () {
      const project = repository({ file: "1" })
      const { capture, files } = yield* recorded(project)
      const path = join(project.path, "file")
      // Sets the modification time to one second after the epoch, and the same is done after the
      // write. The length is one byte both times. What still differs is the change time, which
      // `utimesSync` can't set.
      utimesSync(path, 1, 1)
      const before = yield* capture()
      project.write({ file: "2" })
      utimesSync(path, 1, 1)
      expect(yield* files(before, yield* capture())).toEqual(["file"])
    }),
  )

  it.effect("brings each file back for those who could read it, and for nobody else", () =>
    Effect.gen(function* () {
      const project = repository({ shared: "1", "secrets/key": "1", "bin/run": "1", public: "1" })
      // Keeps the permission bits and drops the file type, so 0o100600 becomes "600".
      const mode = (name: string) => (statSync(join(project.path, name)).mode & 0o777).toString(8)
      const modes = () => ["public", "shared", "secrets", "secrets/key", "bin/run"].map(mode)
      const { capture, restore, files } = yield* recorded(project)
      const first = yield* capture()
      const usual = statSync(join(project.path, "public")).mode
      // The trees of Git tell only whether a file is executable, so going from the usual mode to
      // 0o600 and back wouldn't show there. The list below has to get it from modes that are
      // recorded in addition.
      chmodSync(join(project.path, "public"), 0o600)
      const closed = yield* capture()
      chmodSync(join(project.path, "public"), usual)
      expect(yield* files(closed, yield* capture())).toEqual(["public"])

      // The contents stay the same, so the modes alone make these files differ. The folder
      // `secrets` gets a mode too, but the list names files only.
      const wanted = { shared: 0o664, secrets: 0o700, "secrets/key": 0o600, "bin/run": 0o750 }
      for (const [name, mode] of Object.entries(wanted)) chmodSync(join(project.path, name), mode)
      const before = yield* capture()
      expect(yield* files(first, before)).toEqual(["bin/run", "secrets/key", "shared"])

      const expected = modes()
      // With the folders gone, the restore has to create them again and give `secrets` its 0o700
      // back.
      for (const name of ["shared", "secrets", "bin"]) rmSync(join(project.path, name), { recursive: true })
      chmodSync(join(project.path, "public"), 0o666)
      const after = yield* capture()
      const changed = yield* files(before, after)
      expect(new Set(changed)).toEqual(new Set(["bin/run", "public", "secrets/key", "shared"]))
      yield* restore(before, ...changed)
      expect(modes()).toEqual(expected)
      expect(yield* capture()).toBe(before)

      // What the user has closed since stays closed.
      chmodSync(join(project.path, "public"), 0o600)
      // Only the text is expected to return. The wider mode in `before` would open a file that has
      // been closed since.
      project.write({ public: "2" })
      yield* restore(before, "public")
      expect([mode("public"), project.text("public")]).toEqual(["600", "1"])
    }),
  )

  it.effect("records a project in any state that its own repository is in", () =>
    Effect.gen(function* () {
      const project = repository({ "a/file": "base\n", "d/file": "1", e: "1" })
      project.git("checkout", "--quiet", "-b", "other")
      project.write({ "a/file": "theirs\n" })
      project.git("commit", "--quiet", "--all", "--message", "theirs")
      // `-` stands for the branch that was checked out before, whatever its name is.
      project.git("checkout", "--quiet", "-")
      project.write({ "a/file": "ours\n" })
      project.git("commit", "--quiet", "--all", "--message", "ours")
      // Git ends with an error on a conflict, and `a/file` stays in the index in several stages
      // instead of stage 0.
      expect(() => project.git("merge", "other")).toThrow()
      // Moves most of the entries to a shared file in the project's Git directory, which a copy of
      // `index` alone doesn't bring along.
      project.git("update-index", "--split-index")
      const inner = repository()
      renameSync(inner.path, join(project.path, "inner"))
      const { git, source, snapshots, capture, files } = yield* recorded(project)
      // Someone ended while Git was writing.
      writeFileSync(join(snapshots.gitDirectory, "index.lock"), "")
      // The scope leaves out `a/file`, whose conflicting entries the seed has removed. It is
      // therefore absent from `before` and shows up as a change below, although nobody touches it
      // in between.
      const before = yield* capture("d")

      renameSync(join(project.path, "d"), join(project.path, "moved"))
      // Through the link `d/file` can still be opened, but it is no longer a file of the project:
      // `d` itself is now an entry, and the file counts under `moved`.
      symlinkSync("moved", join(project.path, "d"))
      // These two bytes are not valid UTF-8, so the name comes back as two replacement characters.
      // It is put together as a buffer because a string couldn't hold it.
      const odd = Buffer.concat([Buffer.from(`${project.path}/`), Buffer.from([0xcf, 0xf0])])
      writeFileSync(odd, "")
      const after = yield* capture()
      expect([...(yield* files(before, after))].sort()).toEqual(["a/file", "d", "d/file", "moved/file", "\ufffd\ufffd"])
      // Git refuses paths beyond a symbolic link, as `d/file` is by now. That must not make the
      // whole question fail.
      expect(yield* git.index.ignored({ repository: source, paths: paths("d/file", "e") })).toEqual(new Set())
    }),
  )

  it.effect("runs nobody's hooks and takes nobody's templates", () =>
    Effect.gen(function* () {
      const hooks = temporaryFolder()
      const trace = join(hooks, "trace")
      for (const name of ["post-index-change", "post-checkout"]) {
        // Git runs a hook only if it is executable. Each one adds its name to the trace, so a
        // missing trace means that none has run.
        writeFileSync(join(hooks, name), `#!/bin/sh\necho ${name} >> '${trace}'\n`, { mode: 0o755 })
      }
      const project = repository({ a: "1" })
      project.git("config", "--global", "core.hooksPath", hooks)
      // Set after the project was made, so it would apply to the snapshot repository alone. That
      // one shares the project's objects and needs the same format, which `create` passes in
      // `GIT_DEFAULT_HASH`.
      project.git("config", "--global", "init.defaultObjectFormat", "sha256")
      yield* Effect.gen(function* () {
        const { capture, restore } = yield* recorded(project)
        const before = yield* capture()
        project.write({ a: "2" })
        yield* capture()
        yield* restore(before, "a")
        expect(project.text("a")).toBe("1")
        expect(existsSync(trace)).toBe(false)
      }).pipe(Effect.ensuring(Effect.sync(() => rmSync(process.env.GIT_CONFIG_GLOBAL!))))
    }),
  )

  it.effect("describes every changed file", () =>
    Effect.gen(function* () {
      // The NUL byte makes Git treat `binary` as such, so it has no line counts and an empty
      // patch.
      const project = repository({ kept: "1\n2\n3\n", gone: "x\n", link: "x\n", binary: "\0", renamed: "same\n" })
      const { git, snapshots, capture } = yield* recorded(project)
      // These settings would drop the `a/` and `b/` prefixes, run another program in place of the
      // diff, and put colour codes into the output.
      project.git("config", "--global", "diff.noprefix", "true")
      project.git("config", "--global", "diff.external", "false")
      project.git("config", "--global", "color.ui", "always")
      const from = yield* capture()
      rmSync(join(project.path, "gone"))
      rmSync(join(project.path, "link"))
      symlinkSync("kept", join(project.path, "link"))
      // The content stays the same, so rename detection would join the two names. The result is
      // expected to list a deletion and an addition.
      renameSync(join(project.path, "renamed"), join(project.path, "z"))
      // The line in `new` looks like the header of a patch. Splitting the output wherever this
      // text occurs would cut the patch in two; within a patch it follows a "+".
      project.write({ kept: "1\n2\nthree\n", binary: "\0\0", new: "diff --git a/x b/x\n" })
      const to = yield* capture()
      const all = yield* git.tree
        .diff({ repository: snapshots, from, to, context: 0 })
        .pipe(Effect.ensuring(Effect.sync(() => rmSync(process.env.GIT_CONFIG_GLOBAL!))))
      expect(all.map(({ path, status, additions, deletions }) => [path, status, additions, deletions])).toEqual([
        ["binary", "modified", 0, 0],
        ["gone", "deleted", 0, 1],
        ["kept", "modified", 1, 1],
        ["link", "modified", 1, 1],
        ["new", "added", 1, 0],
        ["renamed", "deleted", 0, 1],
        ["z", "added", 1, 0],
      ])
      const patches = Object.fromEntries(all.map(({ path, patch }) => [path, patch]))
      expect(patches.binary).toBe("")
      expect(patches.kept).toMatch(/^diff --git a\/kept b\/kept\n.*@@ -3 \+3 @@\n-3\n\+three\n$/s)
      expect(patches.link).toMatch(/^-x$.*^\+kept$/ms)
      expect(patches.new).toMatch(/\n\+diff --git a\/x b\/x\n$/)

      // The answer follows the order of the question: `new` is at index 4 above and `kept` at 2.
      // `same` is in neither tree and still gets an entry, one without changes.
      const some = yield* git.tree.diff({
        repository: snapshots,
        from,
        to,
        context: 0,
        paths: paths("new", "same", "kept"),
      })
      const unchanged = { path: "same", status: "modified", additions: 0, deletions: 0, patch: "" }
      expect(some).toEqual([all[4], unchanged, all[2]])
    }),
  )

  it.effect("shows what a restore would do, and does just that", () =>
    Effect.gen(function* () {
      const project = repository({ a: "1\n", "file-then-folder": "1\n", "folder-then-file/x": "1\n" })
      const { git, snapshots, capture, plan, restore, files } = yield* recorded(project)
      const before = yield* capture()
      rmSync(join(project.path, "file-then-folder"))
      rmSync(join(project.path, "folder-then-file"), { recursive: true })
      // Two paths swap kinds, file for folder and folder for file, so whatever is in the way has
      // to go before the old content can return.
      project.write({ a: "2\n", "file-then-folder/x": "2\n", "folder-then-file": "2\n", "new/file": "2\n" })
      const current = yield* capture()
      const changed = yield* files(before, current)
      // Statuses are seen from the restore's side: `new/file` exists now and would be deleted.
      const preview = yield* git.tree.preview({ repository: snapshots, current, files: plan(before, ...changed) })
      expect(preview.map(({ path, status }) => `${path} ${status}`)).toEqual([
        "a modified",
        "file-then-folder added",
        "file-then-folder/x deleted",
        "folder-then-file deleted",
        "folder-then-file/x added",
        "new/file deleted",
      ])
      expect(readdirSync(snapshots.gitDirectory).filter((name) => name.startsWith("preview-"))).toEqual([])
      expect(project.text("a")).toBe("2\n")
      yield* restore(before, ...changed)
      expect(yield* capture()).toBe(before)
      expect(project.git("status", "--short")).toBe("")

      const elsewhere = temporaryFolder()
      writeFileSync(join(elsewhere, "file"), "")
      symlinkSync(elsewhere, join(project.path, "linked"))
      // None of these is in `before`, so each asks for a deletion. The first leads through a link
      // out of the project, the second lies below a file, and the third doesn't exist. There is
      // nothing to delete, and that is no error.
      yield* restore(before, "linked/file", "a/below-a-file", "missing/file")
      expect(existsSync(join(elsewhere, "file"))).toBe(true)

      // Both names mean the project's folder itself. No tree has it as a file, so going ahead
      // would remove the whole project.
      for (const everything of [".", "a/.."]) {
        const refused = yield* Effect.flip(restore(before, everything))
        expect(refused.message).toBe(`Failed to remove ${everything}`)
      }
    }),
  )

  it.effect("checks a whole state out, writing only what differs and keeping what it doesn't know", () =>
    Effect.gen(function* () {
      const project = repository({ a: "1", b: "1" })
      const { git, snapshots, capture } = yield* recorded(project)
      const tree = yield* capture()
      // An unchanged modification time shows later that `b` wasn't written again.
      const { mtimeMs } = statSync(join(project.path, "b"))
      project.write({ a: "2", new: "2" })
      yield* capture()
      // A checkout leaves `new` alone, though the tree lacks it. A restore that names such a file
      // deletes it.
      yield* git.tree.checkout({ repository: snapshots, tree })
      expect([project.text("a"), project.text("new")]).toEqual(["1", "2"])
      expect(statSync(join(project.path, "b")).mtimeMs).toBe(mtimeMs)
    }),
  )

  it.effect("never destroys what it has no record of, and restores all or nothing", () =>
    Effect.gen(function* () {
      const project = repository({ ".gitignore": "/data\n*.key\n", file: "1" })
      project.write({ "data/x": "the user's", lost: "not stored", private: "1" })
      chmodSync(join(project.path, "private"), 0o600)
      const { snapshots, capture, restore, files } = yield* recorded(project)
      const before = yield* capture()
      // Git keeps a loose object in a folder named by the first two digits of its id, so "ab12…"
      // becomes "ab/12…". Without `-w`, `hash-object` only computes the id and stores nothing in
      // the project.
      const object = project.git("hash-object", "lost").replace(/^../, "$&/")
      rmSync(join(snapshots.gitDirectory, "objects", object))
      rmSync(join(project.path, "file"))
      // `/data` is no longer ignored, so the next capture records `data/x`, which `before` had to
      // leave out. `file` turns into a folder with an ignored file in it, which a restore would
      // have to destroy.
      project.write({ ".gitignore": "*.key\n", "file/x.key": "the user's", lost: "2", private: "2" })
      const changed = yield* files(before, yield* capture())
      expect(changed).toEqual([".gitignore", "data/x", "file", "lost", "private"])

      const possible = changed.filter((name) => name !== "lost" && name !== "file")
      for (const name of ["lost", "file"]) {
        // The name that fails comes last. A restore that wrote as it went along would have changed
        // the others by then.
        const { message } = yield* Effect.flip(restore(before, ...possible, name))
        expect(message).toBe(`Failed to restore ${name}`)
        expect([project.text(".gitignore"), project.text("private")]).toEqual(["*.key\n", "2"])
      }
      yield* restore(before, ...possible)
      expect(["data/x", "file/x.key", "lost", ".gitignore", "private"].map(project.text)).toEqual([
        "the user's",
        "the user's",
        "2",
        "/data\n*.key\n",
        "1",
      ])
      expect(statSync(join(project.path, "private")).mode & 0o777).toBe(0o600)
      // The listing also shows that no temporary files were left in the project.
      expect(readdirSync(project.path).sort()).toEqual([".git", ".gitignore", "data", "file", "lost", "private"])
    }),
  )

  it.effect("deletes no file that was only moved into the project's states, where nothing would bring it back", () =>
    Effect.gen(function* () {
      const project = repository({ ".gitignore": "*.env\n", file: "1" })
      const move = (from: string, to: string) => renameSync(join(project.path, from), join(project.path, to))
      project.write({ "key.env": "secret" })
      const { capture, restore } = yield* recorded(project)
      // The times of files lag a little.
      yield* Effect.sleep(50)
      const before = yield* capture()
      move("key.env", "key.txt")
      move("file", "renamed")
      project.write({ new: "1" })
      yield* capture()
      // `before` lacks three of these names. `renamed` and `new` go, the content of the first
      // being recorded as `file`. `key.txt` was there as an ignored file when `before` was
      // captured, so no state from that time could bring it back.
      yield* restore(before, "key.txt", "file", "renamed", "new")
      expect(readdirSync(project.path).sort()).toEqual([".git", ".gitignore", "file", "key.txt"])
    }),
  )

  it.effect("deletes a new file that a tool has announced, though a file server's clock calls it an old one", () =>
    Effect.gen(function* () {
      const project = repository({ file: "1" })
      const { capture, restore } = yield* recorded(project)
      // Fixes the clock one minute ahead while `before` is captured. Files written afterwards then
      // carry times that lie before that capture.
      const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000)
      const before = yield* capture().pipe(Effect.ensuring(Effect.sync(() => clock.mockRestore())))
      project.write({ "by a tool": "1", "by somebody": "1" })
      // The announcement covers the capture that first records the file, and the returned function
      // is called after it. The other file has the same times but no announcement, so it stays.
      const recordedAll = MovedIn.announce([join(project.path, "by a tool")])
      yield* capture()
      recordedAll()
      yield* restore(before, "by a tool", "by somebody")
      expect(readdirSync(project.path).sort()).toEqual([".git", "by somebody", "file"])
    }),
  )

  it.effect("restores nothing when it can't tell which files a state left out", () =>
    Effect.gen(function* () {
      const project = repository({ file: "1" })
      project.write({ large: "x".repeat(101) })
      const { snapshots, capture, restore } = yield* recorded(project, 100)
      const before = yield* capture()
      const list = join(snapshots.gitDirectory, "info", "left-out")
      rmSync(list)
      // A folder in place of the list makes reading fail in another way than a missing file would,
      // so it can't pass for an empty list.
      mkdirSync(list)
      project.write({ file: "2" })
      // `large` was over the limit and is therefore missing from `before`, which alone looks like
      // a new file. `file` could be restored, but it has to wait for the same answer.
      const error = yield* Effect.flip(restore(before, "file", "large"))
      expect(error.operation).toBe("restore")
      expect([existsSync(join(project.path, "large")), project.text("file")]).toEqual([true, "2"])
    }),
  )

  it.effect("records with a new index when the old one is of no use", () =>
    Effect.gen(function* () {
      const project = repository({ a: "1\r\n", "d/b": "1" })
      const { snapshots, capture } = yield* recorded(project)
      project.write({ a: "2\r\n", new: "" })
      const before = yield* capture()
      // Four bytes are the signature of an index and nothing more, so Git can't read it.
      writeFileSync(join(snapshots.gitDirectory, "index"), "DIRC")
      // The scope is `d`, yet the tree has to be complete, with `a` and `new` in it. An index
      // rebuilt from the scope alone would give another id.
      expect(yield* capture("d")).toBe(before)
    }),
  )

  it.effect("keeps a state for some days after it was last recorded, however old its parts are", () =>
    Effect.gen(function* () {
      const project = repository({ a: "1" })
      const { git, snapshots, capture, restore } = yield* recorded(project)
      const inSnapshots = (...args: ReadonlyArray<string>) => project.git("--git-dir", snapshots.gitDirectory, ...args)
      project.write({ a: "old" })
      const old = yield* capture()
      inSnapshots("update-ref", `refs/snapshots/2020-01-01/${old}`, old)
      // Refs are listed by name, so the one from 2020 comes first and the one at index 1 is what
      // the capture has just made. Without it, the old date is all that `old` has.
      inSnapshots("update-ref", "-d", inSnapshots("for-each-ref", "--format=%(refname)").split("\n")[1]!)
      project.write({ a: "recent" })
      yield* capture()
      const objects = join(snapshots.gitDirectory, "objects")
      // Makes the objects look old, so that their age alone would let them be pruned.
      for (const name of readdirSync(objects, { recursive: true, encoding: "utf8" }))
        utimesSync(join(objects, name), 1, 1)
      // Nothing has changed, so this gives the same tree again and needs no new objects. The state
      // has to count as recent all the same.
      const recent = yield* capture()
      // Moves the index on to another state, so that it no longer refers to the file content of
      // `recent`.
      project.write({ a: "now" })
      yield* capture()
      // As a process leaves them that was killed: one long ago, and one just now.
      for (const name of ["restore-old", "restore-new"])
        mkdirSync(join(snapshots.gitDirectory, name, "files"), { recursive: true })
      utimesSync(join(snapshots.gitDirectory, "restore-old"), 1, 1)

      yield* git.tree.expire({ repository: snapshots, days: 7 })
      expect(readdirSync(snapshots.gitDirectory).filter((name) => name.startsWith("restore-"))).toEqual(["restore-new"])
      yield* restore(recent, "a")
      // The message is Git's own for an id whose object is gone.
      expect((yield* Effect.flip(restore(old, "a"))).message).toBe("fatal: not a tree object")
      expect(project.text("a")).toBe("recent")
    }),
  )
})
