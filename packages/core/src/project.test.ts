/*
 * Checks how the address of a remote is normalized and which identity a directory gets. The
 * address table calls a plain function; the other tests share one set of Project and Git services
 * and run them on repositories on disk. Together they pin the order in which an identity is
 * chosen: the remote, then the committed identity, then the first commit, then `global`.
 */
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it, layer } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect } from "effect"
import * as LayerNode from "./effect/layer-node.ts"
import * as Git from "./git.ts"
import * as Location from "./location.ts"
import * as Remote from "./project/remote.ts"
import * as Project from "./project.ts"
import { repository, temporaryFolder } from "./testing/git-repository.ts"

describe("the address of a remote", () => {
  // The host loses its case and the path keeps it. User, port 22, a trailing `.git` and slashes
  // make no difference, while local paths and addresses without a repository name give nothing.
  it.each([
    ["https://GitHub.com/Acme/App.git", "github.com/Acme/App"],
    ["ssh://git@GitHub.com:22/Acme/App", "github.com/Acme/App"],
    [" git@github.com:Acme/App.git/\n", "github.com/Acme/App"],
    ["git@github.com:/Acme/App//", "github.com/Acme/App"],
    ["10.0.0.1:repo", "10.0.0.1/repo"],
    ["github.com:Acme/App", undefined],
    ["file:///srv/app.git", undefined],
    ["/srv/app.git", undefined],
    ["C:\\srv\\app", undefined],
    ["https://github.com/.git", undefined],
    ["", undefined],
  ])("%j is %s", (address, expected) => {
    expect(Remote.normalize(address)).toBe(expected)
  })
})

// Without the test services the clock is the real one, so waiting takes real time.
layer(LayerNode.compile(LayerNode.group([Project.node, Git.node])), { excludeTestServices: true })((it) => {
  it.effect("is the same for everyone who works with the same remote", () =>
    Effect.gen(function* () {
      const { resolve } = yield* Project.Service
      const project = repository({ "a/b": "" })
      const directory = AbsolutePath.make(join(project.path, "a"))
      // `set-url` works only on a remote that exists, so one is added before the loop.
      project.git("remote", "add", "origin", "none")
      for (const address of [
        "https://GitHub.com/Acme/App.git",
        "ssh://git@github.com:22/Acme/App",
        "git@github.com:Acme/App.git/",
      ]) {
        project.git("remote", "set-url", "origin", address)
        // The id is the hash of `git-remote:github.com/Acme/App`. It is written out because a
        // change to it would cut projects off from what is stored under the old one.
        expect(yield* resolve(directory)).toEqual({
          id: "421627ddecb5d8121bbc38f403de81320c0efdec",
          directory: project.path,
          vcs: { type: "git", store: join(project.path, ".git") },
        })
      }
    }),
  )

  it.effect("without a remote is what was committed, else the first commit, else global", () =>
    Effect.gen(function* () {
      const { resolve, commit } = yield* Project.Service
      const empty = repository()
      // A repository without commits has no first commit to be named by, yet it still counts as
      // version control.
      expect(yield* resolve(empty.path)).toMatchObject({ id: "global", directory: empty.path, vcs: { type: "git" } })

      const project = repository({ a: "" })
      const store = AbsolutePath.make(join(project.path, ".git"))
      const first = { id: project.git("rev-parse", "HEAD"), directory: project.path, vcs: { type: "git", store } }
      expect(yield* resolve(project.path)).toEqual(first)
      // None of these pass `parseCached`: the first is empty once trimmed, the others contain a
      // slash, a space or a line break. The first commit decides again.
      for (const text of ["\n", "../../elsewhere", "a b", "a\nb"]) {
        writeFileSync(join(store, "zodezidez"), text)
        expect(yield* resolve(project.path), text).toEqual(first)
      }

      yield* commit({ store, id: ProjectID.make("mine") })
      const git = yield* Git.Service
      // A linked worktree shares the common directory, so it finds the identity committed through
      // the main one. Only `directory` differs.
      const linked = yield* git.worktree.create({
        repository: (yield* git.repo.discover(project.path))!,
        directory: AbsolutePath.make(join(temporaryFolder(), "linked")),
      })
      expect(yield* resolve(linked.worktree)).toEqual({
        id: "mine",
        previous: "mine",
        directory: linked.worktree,
        vcs: { type: "git", store },
      })
      // The folder is missing, so the write fails; `commit` ignores that, and the test would fail
      // here if it did not.
      yield* commit({ store: AbsolutePath.make(join(store, "missing")), id: ProjectID.make("mine") })
    }),
  )

  it.effect("outside version control is global", () =>
    Effect.gen(function* () {
      const { resolve } = yield* Project.Service
      // The root is taken from the text of the path, so the second directory need not exist.
      for (const directory of [temporaryFolder(), AbsolutePath.make("/not/there")]) {
        expect(yield* resolve(directory)).toEqual({ id: "global", directory: "/" })
      }
    }),
  )

  it.effect("is part of a location", () =>
    Effect.gen(function* () {
      const project = repository({ "a/b": "" })
      const reference = {
        directory: AbsolutePath.make(join(project.path, "a")),
        workspaceID: WorkspaceID.make("wrk_1"),
      }
      const location = yield* Effect.provide(Location.Service, LayerNode.compile(Location.boundNode(reference)))
      const { id, directory, vcs } = yield* (yield* Project.Service).resolve(project.path)
      const place = { ...reference, project: { id, directory }, vcs }
      expect(location).toMatchObject(place)
      expect(yield* location.current).toEqual(place)
    }),
  )
})
