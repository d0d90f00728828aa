/*
 * Exercises the Vcs service against real Git repositories, by changing files and branches on disk
 * and comparing what the service answers. Each test body runs through `inInstance`, which supplies
 * the current instance and freshly composed services over an in-memory database. Expectations
 * cover file lists, line counts, patch text, branch events and the carrying of a patch from one
 * checkout to another. The repository has to be in its final shape before the service is asked,
 * since the answers come from Git at that moment.
 */
import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import { compile, group } from "@zodezidez/core/effect/layer-node"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import * as FileSystemWatcher from "@zodezidez/schema/filesystem-watcher"
import type * as Project from "@zodezidez/schema/project"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Effect, Fiber } from "effect"
import { describe, expect, vi } from "vitest"
import { type Frame, GlobalBus } from "../bus/global.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { emptyPatch, MAX_TOTAL_PATCH_BYTES } from "../git/patch.ts"
import * as Vcs from "./vcs.ts"

/**
 * The event bridge is exposed beside Vcs so that a test can publish into the same service Vcs
 * listens to.
 */
const nodes = group([EventV2Bridge.node, Vcs.node])

/**
 * Turns a test that needs the services into one that can run. A `directory` below `worktree`
 * stands for an instance opened in a subfolder, which narrows the answers to that folder.
 */
const inInstance =
  (worktree: string, directory = worktree, isGit = true) =>
  <A, E>(test: Effect.Effect<A, E, EventV2Bridge.Service | Vcs.Service>) => {
    // Spreading `false` adds nothing, so without Git the project has no `vcs` key, and that key is
    // what the service checks.
    const project = { id: ProjectID.make("project"), ...(isGit && { vcs: "git" }) }
    return test.pipe(
      Effect.provideService(InstanceRef, { directory, worktree, project: project as unknown as Project.Info }),
      Effect.provide(compile(nodes, [[Database.node, Database.layerFromPath(":memory:")]])),
    )
  }

/**
 * Not valid UTF-8: 0xcf has to be followed by a byte from 0x80 to 0xbf, but 0xf0 follows. Passing
 * it through a string would lose bytes.
 */
const cyrillic = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2, 0x0a])

describe("Vcs", () => {
  it.effect("tells which files changed and how, from a subdirectory too", () => {
    const { path, git, write } = repository({ "app/old.txt": "1\n2\n", "app/gone.txt": "1\n", "other.txt": "1\n" })
    // The name is forced because the first branch of a new repository depends on the machine's Git
    // configuration.
    git("branch", "-M", "main")
    // In old.txt one line goes and two come, hence 2 and 1 below. The NUL makes `app/image`
    // binary, so it counts no lines. other.txt changes too, but lies outside `app` and must not be
    // listed.
    write({ "app/old.txt": "1\n3\n4\n", "app/новый [1].txt": "a\nb\n", "app/image": "\0\n", "other.txt": "2\n" })
    rmSync(join(path, "app/gone.txt"))
    return Effect.gen(function* () {
      const vcs = yield* Vcs.Service
      expect(yield* vcs.branch()).toBe("main")
      expect(yield* vcs.defaultBranch()).toBe("main")
      // The order matters to `toEqual`: by path, with the Cyrillic name after the Latin ones.
      const expected = [
        { file: "app/gone.txt", additions: 0, deletions: 1, status: "deleted" },
        { file: "app/image", additions: 0, deletions: 0, status: "added" },
        { file: "app/old.txt", additions: 2, deletions: 1, status: "modified" },
        { file: "app/новый [1].txt", additions: 2, deletions: 0, status: "added" },
      ]
      expect(yield* vcs.status()).toEqual(expected)
      const diff = yield* vcs.diff("git", { context: 0 })
      expect(diff.map(({ patch: _, ...rest }) => rest)).toEqual(expected)
      // Keeps only content lines. Headers such as `---`, `+++` and `@@` drop out because no word
      // character follows their first sign.
      expect(diff.map(({ patch }) => patch?.split("\n").filter((line) => /^[-+ ]\w/.test(line)))).toEqual([
        ["-1"],
        [],
        ["-2", "+3", "+4"],
        ["+a", "+b"],
      ])
      expect((yield* vcs.diff("git"))[2]?.patch).toContain("\n 1\n-2\n+3\n+4\n")
      // On the default branch itself this mode gives nothing, even with uncommitted changes.
      expect(yield* vcs.diff("branch")).toEqual([])
    }).pipe(inInstance(path, join(path, "app")))
  })

  it.effect("tells the same of many new files at once, and leaves the repository alone", () => {
    const { path, git, write } = repository({ "app/old": "1\n" })
    // Names that Git would quote, take for an option or read as a pattern if they were passed on
    // carelessly. The first line of each file is the length of its name, so patches swapped
    // between names of different length show up.
    const names = ["новый [1]", 'a "quote"', "a\ttab", "-dash", ":(top)x", "b/c", "d e", "last"]
    write(Object.fromEntries(names.map((name) => [`app/${name}`, `${name.length}\nb\n`])))
    write({ "app/binary": "\0\n", "app/empty": "", "app/inner/.git/HEAD": "ref: refs/heads/main\n" })
    // Staging the new files to compare them would write blobs, and these counts would then differ
    // at the end.
    const objects = git("count-objects", "--verbose")
    return Effect.gen(function* () {
      const vcs = yield* Vcs.Service
      // Cuts off `app/`, so `app/last` becomes `last`.
      const counts = (yield* vcs.status()).map(({ file, additions }) => [file.slice(4), additions])
      const expected = [...names.map((name) => [name, 2]), ["binary", 0], ["empty", 0]]
      // `toMatchObject` tolerates further entries, so nothing is laid down here about the folder
      // with its own `.git`.
      expect(Object.fromEntries(counts)).toMatchObject(Object.fromEntries(expected))
      const diff = yield* vcs.diff("git")
      for (const name of names) {
        const patch = diff.find(({ file }) => file === `app/${name}`)?.patch
        // `[^]*` also crosses line breaks, and `$` without the `m` flag is the very end, so
        // nothing may follow the two added lines.
        expect(patch, name).toMatch(
          new RegExp(`\nnew file mode 100644\n[^]*\n@@ -0,0 \\+1,2 @@\n\\+${name.length}\n\\+b\n$`),
        )
      }
      expect(git("count-objects", "--verbose")).toBe(objects)
    }).pipe(inInstance(path, join(path, "app")))
  })

  it.effect("compares a branch with the point at which it left the default branch", () => {
    const { path, git, write } = repository({ a: "1\n" })
    git("branch", "-M", "main")
    git("checkout", "--quiet", "-b", "feature")
    write({ b: "1\n" })
    git("add", "--all")
    git("commit", "--quiet", "--message", "second")
    git("checkout", "--quiet", "main")
    write({ a: "2\n" })
    // This commit comes after the split. Compared with the tip of main, `a` would appear as
    // modified; compared with the merge base it is unchanged.
    git("commit", "--quiet", "--all", "--message", "third")
    git("checkout", "--quiet", "feature")
    // Never committed, yet expected in the answer: the comparison runs up to the working tree, not
    // to the last commit of the branch.
    write({ c: "1\n" })
    return Effect.gen(function* () {
      const files = yield* (yield* Vcs.Service).diff("branch")
      expect(files.map(({ file, status }) => [file, status])).toEqual([
        ["b", "added"],
        ["c", "added"],
      ])
    }).pipe(inInstance(path))
  })

  it.effect("announces a branch once when HEAD changes", () => {
    const { path, git } = repository({ a: "" })
    git("branch", "-M", "main")
    const published: Array<unknown> = []
    // The bus is global and carries other events too, so only branch updates are collected.
    const listen = ({ directory, payload }: Frame) => {
      const { type, properties } = payload as { readonly type: string; readonly properties: unknown }
      if (type === "vcs.branch.updated") published.push([directory, properties])
    }
    return Effect.gen(function* () {
      const vcs = yield* Vcs.Service
      const events = yield* EventV2Bridge.Service
      // Plays the part of the file watcher, so the test decides when the service hears of a
      // change.
      const change = (name: string) =>
        events.publish(FileSystemWatcher.Event.Updated, { file: join(path, ".git", name), event: "change" })
      // Asking first creates the instance's state, with main as its known branch and its listener
      // in place. Events published earlier would find nobody listening.
      expect(yield* vcs.branch()).toBe("main")
      GlobalBus.on("event", listen)
      git("checkout", "--quiet", "-b", "next")
      // The branch has already changed, but only a path ending in `HEAD` makes the service look.
      yield* change("index")
      expect(published).toEqual([])
      // The two readings take turns. The first finds `next` and announces it, the second finds
      // nothing new.
      yield* Effect.all([change("HEAD"), change("HEAD")], { concurrency: 2 })
      expect(yield* vcs.branch()).toBe("next")
      // A detached HEAD has no branch name, which is announced as `undefined`.
      git("checkout", "--quiet", "--detach")
      yield* change("HEAD")
      GlobalBus.off("event", listen)
      expect(published).toEqual([
        [path, { branch: "next" }],
        [path, { branch: undefined }],
      ])
      // Nothing may be watching.
      git("checkout", "--quiet", "main")
      // No event was published for this checkout, so the answer depends on `branch()` reading the
      // branch before it returns.
      expect(yield* vcs.branch()).toBe("main")
    }).pipe(inInstance(path))
  })

  it.effect("keeps the patches of one answer within the limit", () => {
    // One such file fits into the limit, two make 1.2 times the limit.
    const half = `${"x".repeat(MAX_TOTAL_PATCH_BYTES * 0.6)}\n`
    const { path, write } = repository({ tracked: "" })
    write({ a: half, b: half, c: "small\n" })
    return Effect.gen(function* () {
      const files = yield* (yield* Vcs.Service).diff("git")
      // `c` would still fit after `a`, but once `b` has gone over the limit the later files get an
      // empty patch as well. The line counts stay.
      expect(files.map(({ patch, additions }) => [patch!.length > 1000, additions])).toEqual([
        [true, 1],
        [false, 1],
        [false, 1],
      ])
      expect(files[2]?.patch).toBe(emptyPatch("c"))
    }).pipe(inInstance(path))
  })

  it.effect("carries uncommitted work to another checkout, byte for byte", () => {
    // The attribute gives .cs files a named diff driver, so the same legacy bytes are tried with a
    // driver and without one.
    const original = { "app/text": "1\n", "app/legacy.cs": "1\n", "app/legacy.txt": "1\n", "app/bin": "\0" }
    const [source, target] = [original, original].map((files) =>
      repository({ ...files, ".gitattributes": "*.cs diff=csharp\n" }),
    )
    // Covers a CRLF ending, text that is not UTF-8, a binary file and untracked files, one with a
    // space in its name.
    const changed = {
      "app/text": "2\r\nмир\n",
      "app/legacy.cs": cyrillic,
      "app/legacy.txt": cyrillic,
      "app/bin": "\0\x01",
      "app/new file": "new\n",
      "app/new-legacy": cyrillic,
    }
    source!.write(changed)
    // Lies above `app`, where the patch is taken, so it must not travel.
    source!.write({ outside: "stays" })
    return Effect.gen(function* () {
      const patch = yield* Effect.flatMap(Vcs.Service, (vcs) => vcs.diffRaw()).pipe(
        inInstance(source!.path, join(source!.path, "app")),
      )
      // Only a description of the work; it runs each time it is passed to `there`.
      const apply = Effect.flatMap(Vcs.Service, (vcs) => vcs.apply({ patch }))
      const there = inInstance(target!.path, join(target!.path, "app"))
      expect(yield* there(apply)).toEqual({ applied: true })
      for (const [name, content] of Object.entries(changed)) {
        // Compares bytes, since decoded strings could look equal where bytes differ.
        expect(target!.read(name).equals(Buffer.from(content)), name).toBe(true)
      }
      expect(target!.git("status", "--porcelain")).not.toContain("outside")
      // The second run meets files that already hold the changes, so Git refuses the patch.
      expect(yield* Effect.flip(there(apply))).toMatchObject({ reason: "not-clean", message: "Patch can't be applied" })
    })
  })

  it.effect("applies a patch to its end, also when the one who asked gives up", () => {
    const { path } = repository({ a: "1\n" })
    // Enough files that Git should still be writing when the interruption arrives.
    const names = Array.from({ length: 3000 }, (_, index) => `new/${index}`)
    const patch = names.map(
      (name) =>
        `diff --git a/${name} b/${name}\nnew file mode 100644\n--- /dev/null\n+++ b/${name}\n@@ -0,0 +1 @@\n+1\n`,
    )
    return Effect.gen(function* () {
      const vcs = yield* Vcs.Service
      const applying = yield* Effect.forkChild(vcs.apply({ patch: patch.join("") }))
      // The folder's appearance shows that Git has begun to write.
      yield* Effect.promise(() => vi.waitUntil(() => existsSync(join(path, "new")), { interval: 1, timeout: 20_000 }))
      // Returns once the fiber has ended, and as applying is uninterruptible, that is after Git
      // has finished.
      yield* Fiber.interrupt(applying)
      expect(readdirSync(join(path, "new"))).toHaveLength(names.length)
    }).pipe(inInstance(path))
  })

  it.effect("has something to say before the first commit, and nothing without version control", () => {
    // No files are given, so there is no commit for HEAD to name and the diff is built from the
    // status instead.
    const { path, write } = repository()
    write({ a: "1\n" })
    // Holds a file, so the empty answers come from the missing version control and not from an
    // empty folder.
    const folder = temporaryFolder()
    writeFileSync(join(folder, "a"), "")
    return Effect.gen(function* () {
      const answers = Effect.gen(function* () {
        const vcs = yield* Vcs.Service
        yield* vcs.init()
        return [(yield* vcs.status()).length, (yield* vcs.diff("git")).length, (yield* vcs.diffRaw()).length > 0]
      })
      expect(yield* inInstance(path)(answers)).toEqual([1, 1, true])
      const outside = inInstance("/", folder, false)
      expect(yield* outside(answers)).toEqual([0, 0, false])
      // The patch's content is irrelevant, as the project is checked before Git is called.
      const apply = Effect.flatMap(Vcs.Service, (vcs) => vcs.apply({ patch: "" }))
      expect(yield* Effect.flip(outside(apply))).toMatchObject({ reason: "non-git" })
    })
  })
})
