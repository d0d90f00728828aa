// What no route reaches. The rest is tried over HTTP, in `server/handlers/worktree.test.ts`.
import { existsSync, mkdirSync, rmSync } from "node:fs"
import { basename, join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as AppProcess from "@zodezidez/core/process"
import { repository } from "@zodezidez/core/testing/git-repository"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Effect, Fiber, Layer, Logger } from "effect"
import { expect, vi } from "vitest"
import { build } from "../effect/app-node-builder-v1.ts"
import * as InstanceStore from "../project/instance-store.ts"
import type * as Project from "../project/project.ts"
import { folder } from "../testing/folder.ts"
import * as Worktree from "./index.ts"
import { failedRemoves } from "./reset.ts"
import * as Start from "./start.ts"

/**
 * The instance store is built along with the worktree service, because the tests enter an instance
 * through it. The empty list of loggers keeps expected failures out of the test output.
 */
const services = Layer.provideMerge(build(LayerNode.group([Worktree.node, InstanceStore.node])), Logger.layer([]))

it.live("makes a detached worktree in two steps, and lists it beside those of others", () => {
  const main = repository({ "a.txt": "one" })
  const parent = join(folder(), "Theirs")
  // This folder is named like the main checkout, so the listing has to fall back on the folder
  // above, "Theirs".
  const theirs = join(parent, basename(main.path))
  main.git("worktree", "add", "-b", "topic/x", theirs)
  const test = Effect.gen(function* () {
    const info = yield* Worktree.use.makeWorktreeInfo({ name: "Look", detached: true })
    // The name is turned into a slug, a detached worktree has no `branch` key, and its folder
    // doesn't exist yet.
    expect([info, existsSync(info.directory)]).toEqual([{ name: "look", directory: info.directory }, false])
    yield* Worktree.use.createFromInfo(info, "touch started")
    // Creation returns once Git has registered the worktree. The checkout and the start command
    // follow in a fiber of their own, so the test waits for the file that the command makes.
    yield* Effect.promise(() => vi.waitUntil(() => existsSync(join(info.directory, "started")), { timeout: 20_000 }))
    const listed = (yield* Worktree.use.list()).toSorted((a, b) => a.name.localeCompare(b.name))
    expect(listed).toEqual([info, { name: "Theirs", branch: "topic/x", directory: theirs }])
    // The folder is there now, so Git refuses to add it again, and its own words end up in the
    // message.
    expect(yield* Effect.flip(Worktree.use.createFromInfo(info))).toMatchObject({
      _tag: "WorktreeCreateFailedError",
      message: expect.stringContaining("already exists"),
    })
  })
  return Effect.provide(
    InstanceStore.Service.use((store) => store.provide({ directory: main.path }, test)),
    services,
  )
})

it.live("does not take the live worktree of another clone for a leftover", () => {
  const [mine, other] = [repository({ "a.txt": "one" }), repository({ "a.txt": "one" })]
  // A shared remote makes the two look like clones of one project.
  for (const clone of [mine, other]) clone.git("remote", "add", "origin", "https://example.com/shared.git")
  const test = Effect.gen(function* () {
    // Only chooses a path under this project's root. The other clone then puts its worktree there,
    // which this clone's Git doesn't list.
    const { directory } = yield* Worktree.use.makeWorktreeInfo({ name: "Theirs" })
    other.git("worktree", "add", "--detach", directory)
    mkdirSync(join(directory, "work"))
    // Neither the worktree nor a folder inside it may be removed, and both must still exist after
    // the refusal.
    for (const target of [directory, join(directory, "work")]) {
      const { message } = yield* Effect.flip(Worktree.use.remove({ directory: target }))
      expect([message, existsSync(target)]).toEqual([expect.stringContaining("Not a worktree of this project"), true])
    }
    // Once its repository has forgotten it, it is one.
    rmSync(join(other.path, ".git", "worktrees"), { recursive: true })
    // The `.git` file in the folder now points to an entry that is gone, so nothing claims the
    // folder any more.
    yield* Worktree.use.remove({ directory })
    expect(existsSync(directory)).toBe(false)
  })
  return Effect.provide(
    InstanceStore.Service.use((store) => store.provide({ directory: mine.path }, test)),
    services,
  )
})

it.live("a start command that fails keeps the next from running, and has none of the server's secrets", () =>
  Effect.gen(function* () {
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
    const directory = folder()
    // The file is called "first" only if the variable is empty in the script. With the secret it
    // would be "firstsecret", and the check below would miss it.
    const start = 'touch "first$ZODEZIDEZ_SERVER_PASSWORD"; exit 1'
    // The project's own command comes from here, and the one passed to `start` is meant to follow
    // it.
    const projects = { get: () => Effect.succeed({ commands: { start } }) } as unknown as Project.Interface
    const scripts = yield* Start.make(yield* AppProcess.Service, projects)
    // `start` hands back a fiber. Without joining it, the check could run before the scripts have
    // ended.
    yield* Fiber.join(yield* scripts.start(directory, ProjectID.global, "touch second"))
    expect(["first", "second"].filter((name) => existsSync(join(directory, name)))).toEqual(["first"])
  }).pipe(
    Effect.provide([LayerNode.compile(AppProcess.node), Logger.layer([])]),
    Effect.ensuring(Effect.sync(vi.unstubAllEnvs)),
  ),
)

// A colon inside a path doesn't cut it short, quotes are taken off, and case and leading spaces
// don't matter. The empty path and the line about another failure are passed over.
it("reads the paths that Git could not clean", () => {
  const errors =
    "warning: failed to remove a: b/c: Permission denied\r\nfatal: other\nwarning: failed to remove '': Busy"
  expect(failedRemoves(errors, ' Warning: Failed to remove "d e": Busy')).toEqual(["a: b/c", "d e"])
})
