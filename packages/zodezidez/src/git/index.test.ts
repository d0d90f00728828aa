/*
 * Tries the Git service on real repositories in temporary folders: how it names branches, reads
 * and compares files, cuts long patches, and what it answers when Git fails.
 */
import { layer } from "@effect/vitest"
import { compile } from "@zodezidez/core/effect/layer-node"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { Effect } from "effect"
import { expect } from "vitest"
import * as Git from "./index.ts"

layer(compile(Git.node), { excludeTestServices: true })("Git", (it) => {
  it.effect("names the branch and the default branch", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const empty = repository()
      // HEAD now points to a branch without commits, which has a name but nothing to compare with.
      empty.git("symbolic-ref", "HEAD", "refs/heads/unborn")
      expect([yield* git.branch(empty.path), yield* git.hasHead(empty.path)]).toEqual(["unborn", false])

      const { path, git: run } = repository({ "dir/a": "1" })
      run("branch", "-M", "master")
      expect(yield* git.defaultBranch(path)).toEqual({ name: "master", ref: "master" })
      run("branch", "trunk")
      run("config", "init.defaultBranch", "trunk")
      // The configured name wins although `master` still exists.
      expect(yield* git.defaultBranch(path)).toEqual({ name: "trunk", ref: "trunk" })
      run("remote", "add", "fork", "https://example.com/x")
      run("symbolic-ref", "refs/remotes/fork/HEAD", "refs/remotes/fork/feature/x")
      // A remote's HEAD wins over both, whatever the remote is called. Only the remote's name is
      // cut off, so the slash in the branch stays.
      expect(yield* git.defaultBranch(path)).toEqual({ name: "feature/x", ref: "fork/feature/x" })
      run("checkout", "--quiet", "--detach")
      expect(yield* git.branch(path)).toBeUndefined()
      expect(yield* git.prefix(`${path}/dir`)).toBe("dir/")
    }),
  )

  it.effect("reads files at a commit, and patches up to a limit", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      // The zero byte makes Git treat the file as binary.
      const { path, write } = repository({ "dir/a": "один\n", binary: "a\0" })
      expect(yield* git.show(path, "HEAD", "a", "dir/")).toBe("один\n")
      expect(yield* git.show(path, "HEAD", "binary")).toBe("")
      expect(yield* git.show(path, "HEAD", "missing")).toBe("")
      write({ "dir/a": "два\n" })
      const { text } = yield* git.patchAll(path, "HEAD")
      expect(text).toContain("\n-один\n+два\n")
      // The limit counts bytes, which equal characters here because a patch begins with plain
      // `diff --git`.
      expect(yield* git.patchAll(path, "HEAD", { maxOutputBytes: 10 })).toMatchObject({
        text: text.slice(0, 10),
        truncated: true,
      })
      // For a single file, a patch over the limit is dropped as a whole, not cut.
      expect(yield* git.patch(path, "HEAD", "dir/a", { maxOutputBytes: 10 })).toEqual({ text: "", truncated: true })
    }),
  )

  it.effect("answers all the same where Git can't", () =>
    Effect.gen(function* () {
      const git = yield* Git.Service
      const outside = temporaryFolder()
      expect(yield* git.status(outside)).toEqual([])
      expect(yield* git.mergeBase(outside, "main")).toBeUndefined()
      // The directory doesn't exist, yet the failure comes back as an ordinary result, with its
      // message as `stderr`.
      const failed = yield* git.applyPatch("/missing", "")
      expect([failed.exitCode, failed.stderr.toString()]).toEqual([1, expect.stringMatching(/^Command failed: git /)])
    }),
  )
})
