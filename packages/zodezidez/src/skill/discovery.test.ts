/*
 * Tests how published skills are downloaded into the skill folder on disk. Each test describes a
 * pretend publisher as a record from path to text, runs the download against it through a replaced
 * HTTP client, and then looks at the folders reported, the requests made or the files written.
 * Some change the record between two pulls to play a publisher that changes. The folder outlives a
 * single test, so the tests use different skill names.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join, relative } from "node:path"
import { it } from "@effect/vitest"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect, Fiber, Layer } from "effect"
import { HttpClient, HttpClientResponse } from "effect/http"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import * as Discovery from "./discovery.ts"

const source = "https://skills.test/published"

/** What the source answers by path, and the paths that it was asked for. Without a text, it never answers. */
const site = (files: Record<string, string | undefined>) => {
  const asked: Array<string> = []
  const http = HttpClient.make((request) => {
    const path = request.url.slice(source.length + 1)
    asked.push(path)
    // A path that is absent gets a 404, one that is present with undefined hangs. Only `in` can
    // tell the two apart, as a lookup gives undefined for both.
    if (!(path in files)) return Effect.succeed(HttpClientResponse.fromWeb(request, new Response("", { status: 404 })))
    const text = files[path]
    return text === undefined ? Effect.never : Effect.succeed(HttpClientResponse.fromWeb(request, new Response(text)))
  })
  // The layer is built afresh for each run, so that what carries over from one pull to the next is
  // what lies on disk.
  const pull = Effect.flatMap(Discovery.Service, (discovery) => discovery.pull(source)).pipe(
    Effect.map((folders) => folders.map((folder) => relative(Discovery.folder, folder))),
    Effect.provide(
      Layer.fresh(
        LayerNode.compile(Discovery.node, [[Platform.httpClient, Layer.succeed(HttpClient.HttpClient, http)]]),
      ),
    ),
  )
  return { asked, files, pull }
}

const index = (...skills: ReadonlyArray<object>) => JSON.stringify({ skills })
const read = (path: string) => readFileSync(join(Discovery.folder, path), "utf8")

it.live("fetches what is missing of a skill without a version", () => {
  const skill = { name: "plain one", files: ["SKILL.md", "scripts/run.sh"] }
  const { asked, files, pull } = site({ "index.json": index(skill), "plain%20one/SKILL.md": "first" })
  return Effect.gen(function* () {
    expect(yield* pull).toEqual(["plain one"])
    Object.assign(files, { "plain%20one/SKILL.md": "second", "plain%20one/scripts/run.sh": "run" })
    // Emptied in place, because the client pushes to this same array.
    asked.length = 0
    expect(yield* pull).toEqual(["plain one"])
    // SKILL.md isn't asked for again although its text has changed: without a version, a file that
    // is already there is kept.
    expect(asked).toEqual(["index.json", "plain%20one/scripts/run.sh"])
    expect([read("plain one/SKILL.md"), read("plain one/scripts/run.sh")]).toEqual(["first", "run"])
  })
})

it.live("replaces a skill as a whole when its version changes and all files of the new one arrive", () => {
  const old = index({ name: "versioned", version: "1", files: ["SKILL.md", "old.md"] })
  const { files, pull } = site({ "index.json": old, "versioned/SKILL.md": "first", "versioned/old.md": "" })
  return Effect.gen(function* () {
    yield* pull
    files["index.json"] = index({ name: "versioned", version: "2", files: ["SKILL.md", "new.md"] })
    files["versioned/SKILL.md"] = "second"
    // new.md still answers with 404, so version 2 is incomplete. The skill is reported all the
    // same, with the files of version 1.
    expect(yield* pull).toEqual(["versioned"])
    expect(read("versioned/SKILL.md")).toBe("first")
    files["versioned/new.md"] = ""
    yield* pull
    expect(read("versioned/SKILL.md")).toBe("second")
    // old.md is gone, so the new files took the place of the old folder instead of being added to
    // it.
    expect(readdirSync(join(Discovery.folder, "versioned")).sort()).toEqual([
      ".zodezidez-version",
      "SKILL.md",
      "new.md",
    ])
    expect(readdirSync(Discovery.folder).filter((name) => /tmp|old/.test(name))).toEqual([])
  })
})

it.live("writes nothing outside a skill's folder", () => {
  const unsafe = [
    { name: "../escaped", files: ["SKILL.md"] },
    { name: "escaping", files: ["SKILL.md", "../escaped/SKILL.md"] },
    { name: "incomplete", files: ["README.md"] },
  ]
  const { asked, pull } = site({ "index.json": index(...unsafe) })
  return Effect.gen(function* () {
    expect(yield* pull).toEqual([])
    // The entries are turned down from the index alone, before a request for one of their files.
    expect(asked).toEqual(["index.json"])
  })
})

it.effect.each<readonly [string, Record<string, string | undefined>]>([
  ["the index", { "index.json": undefined }],
  ["a file", { "index.json": index({ name: "slow", files: ["SKILL.md"] }), "slow/SKILL.md": undefined }],
])("doesn't wait for long when %s doesn't come", ([, files]) =>
  Effect.gen(function* () {
    const { asked, pull } = site(files)
    const pulling = yield* Effect.forkChild(pull)
    // Waits in real time until each path of the record was asked for, 1 in the first case and 2 in
    // the second. If the test clock moved before the pull waits on it, the time limit would not
    // pass and the join would hang.
    yield* Effect.promise(() => expect.poll(() => asked.length).toBe(Object.keys(files).length))
    yield* TestClock.adjust("10 seconds")
    expect(yield* Fiber.join(pulling)).toEqual([])
    expect(existsSync(join(Discovery.folder, "slow/SKILL.md"))).toBe(false)
  }),
)
