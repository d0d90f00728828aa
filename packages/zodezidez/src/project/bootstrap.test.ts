/*
 * Boots instances through the real graph of services, on Git repositories made for the test and a
 * database in memory. The two cases mark which failures stop a boot: an unreadable configuration
 * does, a service that dies while starting does not.
 */
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import { repository } from "@zodezidez/core/testing/git-repository"
import { Effect, Exit, Layer, Logger } from "effect"
import { expect } from "vitest"
import { build } from "../effect/app-node-builder-v1.ts"
import * as InstanceStore from "./instance-store.ts"
import * as Vcs from "./vcs.ts"

const database = [Database.node, Database.layerFromPath(":memory:")] as const

it.effect("boots an instance once its configuration can be read", () => {
  const { path, write } = repository({ "zodezidez.json": "{ broken" })
  return Effect.gen(function* () {
    const store = yield* InstanceStore.Service
    expect(Exit.isFailure(yield* Effect.exit(store.load({ directory: path })))).toBe(true)
    // The same store is asked again, so this also shows that it doesn't hold on to the failed
    // boot.
    write({ "zodezidez.json": "{}" })
    expect(yield* store.load({ directory: path })).toMatchObject({ worktree: path, project: { vcs: "git" } })
  }).pipe(Effect.provide(build(InstanceStore.node, [database])))
})

it.effect("boots it although a service can't start", () => {
  const lines: Array<unknown> = []
  // Dies rather than fails, so the bootstrap has to catch defects too.
  const broken = { init: () => Effect.die(new Error("broken")) } as unknown as Vcs.Interface
  return Effect.gen(function* () {
    const { path } = repository({ a: "" })
    yield* (yield* InstanceStore.Service).load({ directory: path })
    // A message logged with several arguments arrives as an array, with the text first.
    expect(lines.filter((line) => (line as ReadonlyArray<unknown>)[0] === "init failed")).toHaveLength(1)
  }).pipe(
    Effect.provide(build(InstanceStore.node, [database, [Vcs.node, Layer.succeed(Vcs.Service, broken)]])),
    Effect.provide(Logger.layer([Logger.make(({ message }) => lines.push(message))])),
  )
})
