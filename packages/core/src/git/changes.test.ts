/*
 * Runs the Git service against real repositories in temporary folders and checks how uncommitted
 * work travels as a patch. The first test takes the whole path, from capture in one worktree to
 * apply in a second one, with the first as origin. The others stay in one worktree: discarding
 * within a folder, a change that file times hide, and a repository without a commit. All share the
 * process environment, so a test that alters it has to undo that before the next one runs.
 */
import { chmodSync, existsSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, layer } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import { onTestFinished, vi } from "vitest"
import { compile } from "../effect/layer-node.ts"
import * as Git from "../git.ts"
import { at, type Files, repository, temporaryFolder, writeAtOnce } from "../testing/git-repository.ts"

/** A repository and a second worktree of it. */
const twoWorktrees = Effect.fnUntraced(function* (files: Files) {
  const git = yield* Git.Service
  const source = repository(files)
  const from = (yield* git.repo.discover(source.path))!
  const directory = AbsolutePath.make(join(temporaryFolder(), "linked"))
  const to = yield* git.worktree.create({ repository: from, directory })
  return { git, source, from, target: at(directory), to }
})

// "Привет" and a line end in Windows-1251.
const cyrillic = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2, 0x0d, 0x0a])

// What people set, and what would spoil a patch.
const habits = `[diff]
	external = false
	noprefix = true
	relative = true
	context = 0
[color]
	ui = always
[apply]
	whitespace = fix
[core]
	quotepath = true
	attributesFile = ~/attributes
[diff "loud"]
	textconv = tr a-z A-Z <
`

layer(compile(Git.node), { excludeTestServices: true })((it) => {
  it.effect("carries uncommitted work to another worktree byte for byte", () =>
    Effect.gen(function* () {
      writeFileSync(process.env.GIT_CONFIG_GLOBAL!, habits)
      // The habits name this file as core.attributesFile. It sends every .txt through the "loud"
      // driver, whose textconv would put capitals into the patch, and such a patch would no longer
      // fit the files.
      writeFileSync(join(process.env.HOME!, "attributes"), "*.txt diff=loud\n")
      const { git, source, from, target, to } = yield* twoWorktrees({
        "sub/old.txt": Buffer.concat([cyrillic, Buffer.from("end  \n")]),
        "sub/gone": "x",
        "sub/moved": "some text\nthat is long\nenough\n",
        "elsewhere/[id].ts": "1\n2\n3\n",
        binary: "\0",
        ".gitattributes": "*.key filter=hide\n",
      })
      // The clean filter turns "secret" into "xxxxxx" in whatever Git stores or compares, so the
      // patch has only the latter. Reading "secret" in the target later proves that apply copied
      // the content from the origin.
      source.git("config", "filter.hide.clean", "sed s/secret/xxxxxx/")
      const changed: Files = {
        "sub/old.txt": Buffer.concat([cyrillic, cyrillic, Buffer.from("end \t \n")]),
        "sub/новый.txt": cyrillic,
        "sub/empty": "",
        "elsewhere/[id].ts": "1\nx\n3\n",
        binary: Buffer.from([0, 1, 0xff]),
        'sub/"\n.key': "secret",
      }
      source.write(changed)
      renameSync(join(source.path, "sub/moved"), join(source.path, "sub/there"))
      rmSync(join(source.path, "sub/gone"))
      symlinkSync("old.txt", join(source.path, "sub/link"))
      writeFileSync(join(source.path, "run"), "#!/bin/sh\n", { mode: 0o755 })
      // A patch knows only whether a file is executable, so 0600 can reach the target only through
      // the copying after the patch.
      chmodSync(join(source.path, 'sub/"\n.key'), 0o600)
      source.git("add", "sub/there", "sub/новый.txt")
      const status = source.git("status", "--short", "--untracked-files=all", "--no-renames")

      const changes = yield* git.change.capture({ repository: from, path: source.path })
      // Capture announces untracked files with intent-to-add, but in a copy of the index. Done in
      // the real one, they would turn from "??" into " A" here.
      expect(source.git("status", "--short", "--untracked-files=all", "--no-renames")).toBe(status)
      // From a folder below the top, where Git alone would skip what lies elsewhere.
      yield* git.change.apply({
        repository: to,
        path: AbsolutePath.make(join(to.worktree, "sub")),
        changes,
        origin: from,
      })
      for (const [name, content] of Object.entries(changed)) {
        expect(target.read(name), name).toEqual(Buffer.from(content as string))
      }
      expect(["sub/gone", "sub/moved"].map((name) => existsSync(join(target.path, name)))).toEqual([false, false])
      expect([target.text("sub/there"), target.text("sub/link")]).toEqual([
        "some text\nthat is long\nenough\n",
        source.text("sub/old.txt"),
      ])
      expect(statSync(join(target.path, "run")).mode & 0o111).not.toBe(0)
      expect(statSync(join(target.path, 'sub/"\n.key')).mode & 0o777).toBe(0o600)

      // The files that the patch adds now exist and those it deletes are gone, so Git refuses it
      // as a whole. Flip makes the failure the result, and an unexpected success would fail the
      // test.
      const twice = yield* Effect.flip(git.change.apply({ repository: to, path: to.worktree, changes, origin: from }))
      expect(twice).toMatchObject({ _tag: "Git.PatchError", operation: "apply", directory: to.worktree })
      rmSync(process.env.GIT_CONFIG_GLOBAL!)
    }),
  )

  it.effect("captures and discards only what lies in the given folder", () =>
    Effect.gen(function* () {
      // Read as a pattern, "[a]" matches the folder "a" as well. The changes below "a" would then
      // turn up in the patch.
      const { git, source, from } = yield* twoWorktrees({
        "[a]/kept": "1\n",
        "a/kept": "1\n",
        "[a]/staged": "1\n",
        "[a]/assumed": "1\n",
        "[a]/now a folder": "1\n",
        "[a]/now a file/x": "1\n",
      })
      // The folder is named through a link, while Git knows the worktree by its real path. Capture
      // resolves the link first, so that the relative path comes out as "[a]".
      const link = join(temporaryFolder(), "link")
      symlinkSync(source.path, link)
      const path = AbsolutePath.make(join(link, "[a]"))
      const place = { repository: from, path }
      expect(yield* git.change.capture(place)).toHaveLength(0)

      source.write({ "[a]/staged": "2\n" })
      source.git("add", "--all")
      // "[a]/staged" now has three contents: 1 in HEAD, 2 in the index, 3 on disk. The patch goes
      // from 1 to 3, but discard writes the file from the index and so returns to 2.
      source.write({ "[a]/kept": "2\n", "[a]/staged": "3\n", "[a]/new/file": "", "a/kept": "2\n", "a/new": "" })
      // A nested repository is listed with a slash at its end, by which capture leaves it out.
      const inner = repository({ work: "" })
      renameSync(inner.path, join(source.path, "[a]/inner"))
      // Not carried, so it must stay: one by rules that go, one since Git was told not to look.
      source.write({ "[a]/.gitignore": ".env", "[a]/.env": "secret", "[a]/assumed": "2\n" })
      source.git("update-index", "--assume-unchanged", "[a]/assumed")
      rmSync(join(source.path, "[a]/now a folder"))
      rmSync(join(source.path, "[a]/now a file"), { recursive: true })
      source.write({ "[a]/now a folder/x": "", "[a]/now a folder/.env": "secret", "[a]/now a file": "" })
      // The desktop's own data are nobody's changes.
      vi.stubEnv("ZODEZIDEZ_PROFILE_FOLDER", join(source.path, "[a]/é"))
      onTestFinished(() => void vi.unstubAllEnvs())
      source.write({ "[a]/é/cookies": "" })
      const changes = yield* git.change.capture(place)
      const patch = Buffer.from(changes).toString()
      // The expression stops at a space, so "[a]/now" stands for four entries: the file and the
      // folder that went, and what took the place of each.
      expect([...patch.matchAll(/^diff --git a\/(\S+)/gm)].map(([, name]) => name)).toEqual([
        "[a]/.gitignore",
        "[a]/kept",
        "[a]/new/file",
        "[a]/now",
        "[a]/now",
        "[a]/now",
        "[a]/now",
        "[a]/staged",
      ])

      yield* git.change.discard({ ...place, changes })
      // "[a]/now a folder" stays deleted, because the ignored .env still occupies its place. The
      // other .env shows up since discarding took the new .gitignore away. The octal digits are
      // the two UTF-8 bytes of "é", as Git quotes them.
      expect(source.git("status", "--short").split("\n")).toEqual([
        'D "[a]/now a folder"',
        "M  [a]/staged",
        " M a/kept",
        "?? [a]/.env",
        "?? [a]/inner/",
        String.raw`?? "[a]/\303\251/"`,
        "?? a/new",
      ])
      // Git records no folders, so "[a]/new" has to go along with the last file in it.
      expect([existsSync(join(source.path, "[a]/inner/work")), existsSync(join(source.path, "[a]/new"))]).toEqual([
        true,
        false,
      ])
      const texts = ["[a]/staged", "[a]/assumed", "[a]/now a folder/.env", "[a]/now a file/x"].map(source.text)
      expect(texts).toEqual(["2\n", "2\n", "secret", "1\n"])
    }),
  )

  it.effect("notices a change from the second in which the index was written", () =>
    Effect.gen(function* () {
      const { git, source, from } = yield* twoWorktrees({ file: "1" })
      // Both contents are one byte long, so the size gives nothing away. Git rereads a file whose
      // time isn't older than that of the index, and a copy of the index with a later time would
      // hide the change.
      writeAtOnce(source, "file", "2")
      const patch = yield* git.change.capture({ repository: from, path: source.path })
      expect(Buffer.from(patch).toString()).toContain("+2")
    }),
  )

  it.effect("says what Git said when there is nothing to compare with", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const empty = (yield* git.repo.discover(repository().path))!
      const error = yield* Effect.flip(git.change.capture({ repository: empty, path: empty.worktree }))
      expect(error).toMatchObject({ operation: "capture", directory: empty.worktree })
      // The word comes from Git's own complaint, as the fallback text for a failed diff doesn't
      // contain it.
      expect(error.message).toContain("HEAD")
    }),
  )
})
