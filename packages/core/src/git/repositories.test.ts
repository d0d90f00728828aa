/*
 * Runs the Git service against real repositories in temporary folders, and checks how paths that
 * Git prints are resolved for each platform. The service tests share one compiled layer and get a
 * repository handle from discovery, from a clone or from a new worktree, then pass it to the other
 * calls. Some set Git variables on the process itself, which all tests here share, so they take
 * them out again even when a step fails.
 */
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it, layer } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import { compile } from "../effect/layer-node.ts"
import * as Git from "../git.ts"
import { at, repository, temporaryFolder } from "../testing/git-repository.ts"
import { resolvePath } from "./repositories.ts"

const below = (path: string, name: string) => AbsolutePath.make(join(path, name))

describe("resolvePath", () => {
  // Each row holds the base directory, the text as Git prints it, the platform and the expected
  // path. Line ends, doubled slashes and a slash at the end go, and an empty answer means the base
  // itself. On win32 `/d/x/.git` names a drive and becomes `D:\x\.git`, while `../.git` from
  // `C:\a` gives `C:\.git`.
  it.each([
    ["/a/b", ".git\n", "linux", "/a/b/.git"],
    ["/a/b", "", "linux", "/a/b"],
    ["/a/b", "/c//d/\r\n", "linux", "/c/d"],
    ["C:\\a", "/d/x/.git\n", "win32", "D:\\x\\.git"],
    ["C:\\a", "../.git", "win32", "C:\\.git"],
  ] as const)("in %s reads %j (%s)", (base, value, platform, expected) => {
    expect(resolvePath(base, value, platform)).toBe(expected)
  })
})

// Without the test services, effects run on the real clock, not on one that stands still until a
// test moves it.
layer(compile(Git.node), { excludeTestServices: true })((it) => {
  it.effect("finds the worktree that holds a directory, linked ones too", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const main = repository({ "a/b/c/file": "" })
      const gitDirectory = join(main.path, ".git")
      expect(yield* git.repo.discover(below(main.path, "a/b/c"))).toEqual(
        expect.objectContaining({ worktree: main.path, gitDirectory, commonDirectory: gitDirectory }),
      )
      const directory = below(temporaryFolder(), "linked")
      const linked = yield* git.worktree.create({
        repository: (yield* git.repo.discover(main.path))!,
        directory,
      })
      // A linked worktree has a Git directory of its own inside that of the main one, and shares
      // the common directory with it.
      expect({ ...linked }).toEqual({
        worktree: directory,
        gitDirectory: join(gitDirectory, "worktrees/linked"),
        commonDirectory: gitDirectory,
      })
      // An empty `.git` folder does not make a repository.
      const outside = temporaryFolder()
      mkdirSync(join(outside, ".git"))
      expect(yield* git.repo.discover(outside)).toBeUndefined()
    }),
  )

  it.effect("works on the repository it is asked about, whatever the server was started from", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const [asked, hook] = [repository({ a: "" }), repository({ b: "", c: "" })]
      process.env.GIT_DIR = join(hook.path, ".git")
      process.env.GIT_INDEX_FILE = join(hook.path, ".git/index")
      yield* Effect.gen(function* () {
        const found = yield* git.repo.discover(asked.path)
        expect(found?.gitDirectory).toBe(join(asked.path, ".git"))
        // With the inherited variables in force, this reset would write the other repository's
        // index, which would then list `a` instead of `b` and `c`.
        yield* git.sync.resetHard(found!, "HEAD")
      }).pipe(
        Effect.ensuring(
          Effect.sync(() => {
            delete process.env.GIT_DIR
            delete process.env.GIT_INDEX_FILE
          }),
        ),
      )
      expect(hook.git("ls-files")).toBe("b\nc")
    }),
  )

  it.effect("answers questions about the history, and has no answer where Git has none", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const empty = (yield* git.repo.discover(repository().path))!
      expect(yield* git.history.head(empty)).toBeUndefined()
      expect(yield* git.history.rootCommits(empty)).toEqual([])
      expect(yield* git.remote.get(empty)).toBeUndefined()

      const project = repository({ a: "" })
      const first = project.git("rev-parse", "HEAD")
      project.git("checkout", "--quiet", "--orphan", "other")
      project.git("commit", "--quiet", "--message", "other")
      const second = project.git("rev-parse", "HEAD")
      // Joins two histories without a common commit, so that HEAD has two roots. They are expected
      // in the order of their hashes, not of their age.
      project.git("merge", "--quiet", "--allow-unrelated-histories", "--strategy=ours", first)
      const found = (yield* git.repo.discover(project.path))!
      expect(yield* git.history.rootCommits(found)).toEqual([first, second].sort())
      expect(yield* git.history.branch(found)).toBe("other")
      project.git("checkout", "--quiet", "--detach")
      expect(yield* git.history.branch(found)).toBeUndefined()
      expect(yield* git.history.head(found)).toBe(project.git("rev-parse", "HEAD"))
    }),
  )

  it.effect("clones a repository and follows its remote", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const source = repository({ a: "1" })
      source.git("checkout", "--quiet", "-b", "feature/x")
      const home = temporaryFolder()
      // The user's own default for the remote's name.
      process.env.GIT_CONFIG_COUNT = "1"
      process.env.GIT_CONFIG_KEY_0 = "clone.defaultRemoteName"
      process.env.GIT_CONFIG_VALUE_0 = "upstream"
      // Git reads only as many pairs of key and value as the count says, so deleting the count is
      // enough to switch the setting off.
      const cloned = yield* git.repo
        .clone({ remote: `file://${source.path}`, directory: below(home, "clone"), branch: "feature/x" })
        .pipe(Effect.ensuring(Effect.sync(() => delete process.env.GIT_CONFIG_COUNT)))
      expect(yield* git.history.defaultRemoteBranch(cloned)).toBe("feature/x")

      source.write({ a: "2" })
      // Amending replaces the commit that the clone has, so the remote branch can't be reached by
      // a fast-forward.
      source.git("commit", "--quiet", "--all", "--amend", "--message", "other")
      yield* git.sync.fetchRemotes(cloned)
      yield* git.sync.fetchBranch(cloned, { branch: "feature/x" })
      yield* git.sync.checkoutRemoteBranch(cloned, { branch: "feature/x" })
      expect(at(cloned.worktree).text("a")).toBe("2")

      at(cloned.worktree).write({ a: "mine" })
      // No branch is called `a`, but a file is. A plain `git checkout a` would take the name for a
      // path and overwrite the changed file.
      const missing = yield* Effect.flip(git.sync.checkoutRemoteBranch(cloned, { branch: "a", reset: false }))
      expect(missing).toMatchObject({ _tag: "Git.OperationError", operation: "checkout", directory: cloned.worktree })
      expect(at(cloned.worktree).text("a")).toBe("mine")

      const failed = yield* Effect.flip(git.repo.clone({ remote: join(home, "none"), directory: below(home, "other") }))
      // The target was never made, so the error names the folder that was to hold it.
      expect(failed).toMatchObject({ operation: "clone", directory: home })
      expect(failed.message).toContain("does not exist")
    }),
  )

  it.effect("lists worktrees, and removes one with changes only by force", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const main = (yield* git.repo.discover(repository({ a: "" }).path))!
      const directory = below(temporaryFolder(), "a copy")
      const linked = yield* git.worktree.create({ repository: main, directory })
      // Asked from the linked worktree, the list still starts with the main one. The space in the
      // folder's name must survive the reading of Git's output.
      expect((yield* git.worktree.list(linked)).map((each) => ({ ...each }))).toEqual([
        { directory: main.worktree, kind: "main" },
        { directory, kind: "linked" },
      ])
      at(directory).write({ a: "changed" })
      const refused = yield* Effect.flip(git.worktree.remove({ repository: linked, directory }))
      // `forceRequired` lets a caller tell this refusal from other failures and try again with
      // `force`.
      expect(refused).toMatchObject({ operation: "remove", directory, forceRequired: true })
      yield* git.worktree.remove({ repository: linked, directory, force: true })
      // Asked through the main repository, since the directory of the linked one is gone.
      expect(yield* git.worktree.list(main)).toHaveLength(1)
    }),
  )
})
