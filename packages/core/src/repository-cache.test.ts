import { existsSync, symlinkSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { Effect } from "effect"
import { expect, it } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as Reference from "./reference.ts"
import * as Repository from "./repository.ts"
import * as RepositoryCache from "./repository-cache.ts"
import { at, repository, temporaryFolder } from "./testing/git-repository.ts"
import { recordLogs } from "./testing/services.ts"

const ensure = (input: RepositoryCache.EnsureInput) =>
  RepositoryCache.Service.use((cache) => cache.ensure(input)).pipe(
    Effect.provide(LayerNode.compile(RepositoryCache.node)),
    Effect.runPromise,
  )

const remote = () => {
  const origin = repository({ "a.txt": "one" })
  return { origin, reference: Repository.parse(`file://${origin.path}`)! }
}

it("clones once, follows the remote when asked, and starts anew where the origin is another", async () => {
  const { origin, reference } = remote()
  const first = await ensure({ reference })
  const clone = at(first.localPath)
  expect(first).toMatchObject({ status: "cloned", head: origin.git("rev-parse", "HEAD") })
  origin.write({ "a.txt": "two" })
  origin.git("commit", "--all", "--message", "second")
  expect([(await ensure({ reference })).status, clone.text("a.txt")]).toEqual(["cached", "one"])
  expect([(await ensure({ reference, refresh: true })).status, clone.text("a.txt")]).toEqual(["refreshed", "two"])
  clone.git("remote", "set-url", "origin", "https://example.com/other")
  expect((await ensure({ reference })).status).toBe("cloned")

  origin.git("branch", "feat/x", "HEAD~")
  await ensure({ reference, branch: "feat/x" })
  const branch = await ensure({ reference, branch: "feat/x", refresh: true })
  expect([branch.branch, at(branch.localPath).text("a.txt")]).toEqual(["feat/x", "one"])
  await expect(ensure({ reference, branch: "missing" })).rejects.toBeInstanceOf(RepositoryCache.CloneFailedError)
})

it("removes nothing behind a link that a cloned repository holds", async () => {
  const { origin, reference } = remote()
  const precious = temporaryFolder({ "work.txt": "" })
  symlinkSync(dirname(precious), join(origin.path, "link"))
  origin.git("add", "--all")
  origin.git("commit", "--message", "link")
  await ensure({ reference })
  const inside = { ...reference, segments: [...reference.segments, "link", basename(precious)] }
  await expect(ensure({ reference: inside })).rejects.toBeInstanceOf(RepositoryCache.OperationError)
  expect(existsSync(join(precious, "work.txt"))).toBe(true)
})

it("lists a reference that can't be cloned, and logs its address without the password", () => {
  const { logs, layer } = recordLogs()
  return Effect.gen(function* () {
    const references = yield* Reference.Service
    const source = { type: "git", repository: "http://me:hunter2@127.0.0.1:1/a/b" } as const
    yield* references.transform((draft) => draft.add("lib", source))
    expect(yield* references.list()).toMatchObject([{ name: "lib" }])
    yield* Effect.promise(() => expect.poll(() => logs).toEqual([expect.stringContaining("http://127.0.0.1:1/a/b")]))
    expect(logs.join()).not.toContain("hunter2")
  }).pipe(Effect.scoped, Effect.provide(LayerNode.compile(Reference.node)), Effect.provide(layer), Effect.runPromise)
})
