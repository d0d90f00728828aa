/*
 * Runs the document store on real files below the data directory and checks both what it answers
 * and what lies on disk. Files are laid out first, then `start` builds a store over them, which
 * brings old documents up to date before it is used. A second `start` in the same test stands for
 * a restart, so the files and the marker left by the first decide what happens. The tests share
 * one directory, which is emptied before each.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { compile } from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { Effect, Layer, Logger } from "effect"
import { beforeEach, expect } from "vitest"
import * as Storage from "./storage.ts"

const { data } = Global.Path
const root = join(data, "storage")
/**
 * Names are relative to the data directory, not to the store's root, so that documents can also be
 * put into the old "project" layout.
 */
const json = (files: Record<string, unknown>) =>
  writeFiles(data, Object.fromEntries(Object.entries(files).map(([name, value]) => [name, JSON.stringify(value)])))
const read = (name: string) => JSON.parse(readFileSync(join(root, name), "utf8"))
/**
 * Left untrimmed, so that a test can tell an untouched marker from one written again.
 */
const marker = () => readFileSync(join(root, "migration"), "utf8")

/** A server that starts with the files that are there. */
const start = <A, E>(use: (storage: Storage.Interface) => Effect.Effect<A, E>) =>
  Effect.provide(Effect.flatMap(Storage.Service, use), Layer.merge(compile(Storage.node), Logger.layer([])))

beforeEach(() => {
  // A marker left behind would make the next test skip its migration, and old projects left behind
  // would be migrated into it.
  for (const name of ["storage", "project"]) rmSync(join(data, name), { recursive: true, force: true })
})

it.live("keeps documents under their keys", () =>
  start((storage) =>
    Effect.gen(function* () {
      const key = ["session_diff", "ses_1"]
      const missing = { message: `Resource not found: ${join(root, "session_diff", "ses_1.json")}` }
      expect(yield* Effect.flip(storage.read(key))).toMatchObject(missing)
      // An update doesn't create a document, whereas removing or listing what isn't there
      // succeeds.
      expect(yield* Effect.flip(storage.update(key, () => {}))).toMatchObject(missing)
      yield* storage.remove(key)
      expect(yield* storage.list(["session_diff"])).toEqual([])

      yield* storage.write(key, { count: 0 })
      yield* storage.write(["session_diff", "b", "ses_0"], [])
      const raise = storage.update(key, (document) => void document.count++)
      // The updates overlap. If reading and writing were not one unit for a key, two could both
      // read 0 and write 1, and the count would end below 10.
      yield* Effect.all(
        Array.from({ length: 10 }, () => raise),
        { concurrency: "unbounded" },
      )
      expect(yield* storage.read(key)).toEqual({ count: 10 })
      expect(readFileSync(join(root, "session_diff", "ses_1.json"), "utf8")).toBe('{\n  "count": 10\n}')
      // Keys come sorted and from any depth: "b" precedes "ses_1" although it was written later.
      expect(yield* storage.list(["session_diff"])).toEqual([["session_diff", "b", "ses_0"], key])

      // A document cut short is reported as a file system error, not as one that is missing.
      writeFileSync(join(root, "session_diff", "ses_1.json"), '{ "count"')
      expect(yield* Effect.flip(storage.read(key))).toMatchObject({ _tag: "FileSystemError", method: "readJson" })
    }),
  ),
)

it.live("brings documents of earlier versions into the present layout, once", () =>
  Effect.gen(function* () {
    const repo = repository({ a: "1" })
    // The id that the migration should work out by itself from the repository's root commit.
    const project = repo.git("rev-list", "--max-parents=0", "HEAD")
    const diffs = [
      { file: "a", additions: 2, deletions: 1 },
      { file: "b", additions: 3, deletions: 0 },
    ]
    const session = { id: "ses_1", projectID: project, title: "Chat", summary: { diffs } }
    const message = { id: "msg_1", path: { root: repo.path } }
    const old = "project/home-me-repo/storage/session"
    json({
      [`${old}/info/ses_1.json`]: session,
      [`${old}/message/ses_1/msg_1.json`]: message,
      [`${old}/part/ses_1/msg_1/prt_1.json`]: { text: "Hello" },
      // Names no worktree, and "/" is no repository.
      "project/elsewhere/storage/session/info/ses_2.json": { id: "ses_2" },
    })
    expect(yield* start((storage) => storage.list([]))).toEqual([
      ["message", "ses_1", "msg_1"],
      ["part", "msg_1", "prt_1"],
      ["project", project],
      ["session_diff", "ses_1"],
      ["session", project, "ses_1"],
    ])
    expect(read(`project/${project}.json`)).toMatchObject({ id: project, vcs: "git", worktree: repo.path })
    expect(read("message/ses_1/msg_1.json")).toEqual(message)
    // The session has gone through both steps: copied by the first, then summed up by the second
    // as 2 + 3 additions and 1 + 0 deletions, with its title kept.
    expect(read(`session/${project}/ses_1.json`)).toEqual({ ...session, summary: { additions: 5, deletions: 1 } })
    expect(read("session_diff/ses_1.json")).toEqual(diffs)
    expect(marker()).toBe("2")

    // The old directory is still there and now holds one more session. Were the first step to run
    // again, two would be listed.
    json({ [`${old}/info/ses_3.json`]: { id: "ses_3" } })
    expect(yield* start((storage) => storage.list(["session"]))).toHaveLength(1)
  }),
)

it.live("works on after a migration has failed, and tries that one again at the next start", () =>
  Effect.gen(function* () {
    // Parsed as 1, this marker skips the first step, and the broken session makes the second one
    // fail. Its odd spacing shows below that the marker wasn't rewritten.
    writeFiles(data, { "storage/migration": " 1\n", "storage/session/p/ses_1.json": "{" })
    yield* start((storage) => storage.write(["a"], 1))
    expect(marker()).toBe(" 1\n")
    json({ "storage/session/p/ses_1.json": { id: "ses_1", projectID: "p", summary: { diffs: [] } } })
    // Also shows that what was written after the failed migration has lasted.
    yield* start((storage) => storage.read(["a"]))
    expect(marker()).toBe("2")
    expect(read("session_diff/ses_1.json")).toEqual([])
  }),
)
