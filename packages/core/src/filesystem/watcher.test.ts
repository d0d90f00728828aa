/*
 * Runs the file watcher on repositories on disk and checks which changes it publishes. `changes`
 * compiles the watcher's layer with an event recorder in it, waits for the starting events named
 * in `begins`, empties the record, runs the given action and waits for `expected`. Those waits ask
 * only that the named paths are among the recorded ones, so a test that must rule out other files
 * examines the returned list. The last test touches no files: it hands `NativeWatcher.watch` a
 * made-up subscription and moves a test clock.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect, Exit, Fiber, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { afterEach, describe, expect, vi } from "vitest"
import * as LayerNode from "../effect/layer-node.ts"
import * as Location from "../location.ts"
import { waitFor } from "../testing/eventually.ts"
import { at, repository, temporaryFolder } from "../testing/git-repository.ts"
import { recordEvents } from "../testing/location.ts"
import * as NativeWatcher from "./native-watcher.ts"
import * as FileWatcher from "./watcher.ts"

// The watcher reads its switches when its layer starts, so one left set would make the watchers of
// later tests follow files too.
afterEach(() => vi.unstubAllEnvs())

/**
 * Watches a repository while `run` does something to it, until an event for each of the files has come. Each watch
 * begins with an event of its own.
 */
const changes = (
  root: string,
  { run, begins, expected }: { run: () => void; begins: ReadonlyArray<string>; expected: ReadonlyArray<string> },
) => {
  const { events, replacement } = recordEvents()
  const location = Location.boundNode({ directory: AbsolutePath.make(root) })
  const layer = LayerNode.compile(FileWatcher.node, [replacement, [Location.node, location]])
  const seen = () => events.map(({ data }) => data as { file: string; event: string })
  const told = (files: ReadonlyArray<string>) =>
    waitFor(() => {
      // An empty name joins to `root` itself, so "" in `begins` stands for the starting event of
      // the directory's own watch.
      const paths = files.map((file) => join(root, file))
      expect(seen().map(({ file }) => file)).toEqual(expect.arrayContaining(paths))
    })
  return Effect.gen(function* () {
    yield* told(begins)
    // Emptied in place, since `seen` reads this same array. The starting event for `.git/HEAD`
    // would otherwise satisfy the wait for an expected `.git/HEAD` before `run` had any effect.
    events.length = 0
    run()
    yield* told(expected)
    return seen()
  }).pipe(Effect.provide(layer.pipe(Layer.provideMerge(Logger.layer([])))))
}

describe("a repository", () => {
  it.live("is watched for its branch alone", () => {
    const { path: root, git } = repository({ "a.txt": "" })
    const run = () => {
      // Written before the branch is switched, so waiting for the event of `HEAD` leaves time for
      // one about this file to arrive as well.
      writeFileSync(join(root, "a.txt"), "new")
      git("checkout", "-b", "other")
    }
    return Effect.gen(function* () {
      const seen = yield* changes(root, { run, begins: [".git/HEAD"], expected: [".git/HEAD"] })
      expect(seen.map(({ file }) => file)).not.toContain(join(root, "a.txt"))
    })
  })

  it.live("is watched for its files when that is switched on, but not for those to be ignored", () => {
    vi.stubEnv("ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER", "true")
    const { path: root } = repository({
      "a.txt": "",
      "zodezidez.json": '{"watcher": {"ignore": ["secret/**"]}}',
      "old.txt": "",
    })
    // The folders exist before the watch begins, so making them is not among the changes that
    // `run` causes.
    for (const folder of ["node_modules", "secret", "src"]) mkdirSync(join(root, folder))
    const run = () => {
      // The configuration above covers `secret` alone; `node_modules/x.js` and `x.log` have to be
      // dropped by the built-in patterns.
      for (const file of ["node_modules/x.js", "secret/x", "x.log", "a.txt", "src/new.ts"]) {
        writeFileSync(join(root, file), "text")
      }
      rmSync(join(root, "old.txt"))
    }
    return Effect.gen(function* () {
      const expected = ["a.txt", "src/new.ts", "old.txt"]
      const seen = yield* changes(root, { run, begins: ["", ".git/HEAD"], expected })
      // Cuts off the root and the separator after it. Several events for one file collapse into
      // the last kind, and the exact comparison below fails if an ignored file shows up.
      const kinds = Object.fromEntries(seen.map(({ file, event }) => [file.slice(root.length + 1), event]))
      expect(kinds).toEqual({ "a.txt": "change", "src/new.ts": "add", "old.txt": "unlink" })
    })
  })

  it.live("is then watched for what changes in Git alone, too", () => {
    vi.stubEnv("ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER", "true")
    const { path: root, git } = repository({ "a.txt": "" })
    const run = () => {
      // Amending adds to the log of `HEAD` while `HEAD` still names the same branch. `rm --cached`
      // then changes the index and leaves the file itself in place.
      git("commit", "--amend", "-m", "another message")
      git("rm", "--cached", "a.txt")
    }
    return changes(root, { run, begins: ["", ".git/HEAD"], expected: [".git/logs/HEAD", ".git/index"] })
  })
})

it.live("a folder is watched once it has become a repository", () => {
  const { path: root, git } = at(temporaryFolder())
  // The delay gives the watcher time to find no repository, so that it has to wait for `.git` to
  // appear.
  setTimeout(() => git("init", "--quiet"), 300)
  // Rewrites `HEAD` without needing a commit, which a new repository does not have yet.
  const run = () => void git("symbolic-ref", "HEAD", "refs/heads/other")
  return changes(root, { run, begins: [".git/HEAD"], expected: [".git/HEAD"] })
})

it.effect("a subscription that comes too late is given back", () => {
  // Does nothing until `subscribe` is called, which puts the resolver of the pending promise here.
  let arrive = () => {}
  const unsubscribe = vi.fn(async () => {})
  const nobody = { started: () => {}, changed: () => {} }
  const subscribe = () =>
    new Promise<{ unsubscribe: typeof unsubscribe }>((resolve) => (arrive = () => resolve({ unsubscribe })))
  return Effect.gen(function* () {
    const watching = yield* Effect.forkChild(NativeWatcher.watch({ subscribe }, "/", nobody, {}))
    // Exactly the time limit in `watch`, reached without really waiting.
    yield* TestClock.adjust("10 seconds")
    expect(Exit.isFailure(yield* Fiber.await(watching))).toBe(true)
    // The watch has ended without waiting for the subscription, so there is nothing to give back
    // yet.
    expect(unsubscribe).not.toHaveBeenCalled()
    arrive()
    yield* waitFor(() => expect(unsubscribe).toHaveBeenCalledOnce())
  })
})
