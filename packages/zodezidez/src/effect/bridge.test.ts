import { it } from "@effect/vitest"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Context, Deferred, Effect, Fiber } from "effect"
import { describe, expect } from "vitest"
import * as EffectBridge from "./bridge.ts"
import type { InstanceContext } from "./instance-context.ts"
import { InstanceRef, WorkspaceRef } from "./instance-ref.ts"
import * as InstanceState from "./instance-state.ts"
import { attach } from "./run-service.ts"
import { WorkspaceContext } from "./workspace-context.ts"

class Name extends Context.Service<Name, string>()("test/Name") {}

const [first, second] = [WorkspaceID.make("wrk_1"), WorkspaceID.make("wrk_2")]
const instance = { directory: "/a", worktree: "/", project: {} } as InstanceContext
const inside = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  effect.pipe(Effect.provideService(InstanceRef, instance), Effect.provideService(WorkspaceRef, first))

const seen = Effect.gen(function* () {
  return [(yield* InstanceRef)?.directory, yield* WorkspaceRef, WorkspaceContext.workspaceID]
})
const nothing = [undefined, undefined, undefined]

describe("a bridge", () => {
  it("takes services, instance and workspace along into plain callbacks", async () => {
    const bridge = await Effect.runPromise(inside(EffectBridge.make<Name>()).pipe(Effect.provideService(Name, "name")))
    expect(WorkspaceContext.workspaceID).toBeUndefined()
    const all = ["/a", first, first]
    expect(await bridge.promise(Effect.all([Name, seen]))).toEqual(["name", all])
    expect(await Effect.runPromise(Fiber.join(bridge.fork(seen)))).toEqual(all)
    expect(await Effect.runPromise(bridge.run(seen))).toEqual(all)
    expect(bridge.bind((value: number) => [value, EffectBridge.captureSync()])(1)).toEqual([
      1,
      { instance, workspace: first },
    ])
    await expect(bridge.promise(Effect.fail(new Error("broken")))).rejects.toThrow("broken")
  })

  it.live("leaves a separate run alone when the one who waits for it is interrupted", () =>
    Effect.gen(function* () {
      const bridge = yield* EffectBridge.make()
      const [started, gate, done] = yield* Effect.all([
        Deferred.make<void>(),
        Deferred.make<void>(),
        Deferred.make<string>(),
      ])
      const work = Effect.gen(function* () {
        yield* Deferred.succeed(started, undefined)
        yield* Deferred.await(gate)
        yield* Deferred.succeed(done, "done")
      })
      const waiting = yield* Effect.forkChild(bridge.run(work))
      yield* Deferred.await(started)
      yield* Fiber.interrupt(waiting)
      yield* Deferred.succeed(gate, undefined)
      expect(yield* Deferred.await(done)).toBe("done")
    }),
  )
})

it("binds a function to the references of the moment", async () => {
  const bound = await Effect.runPromise(
    inside(Effect.sync(() => EffectBridge.bind(() => Effect.runSync(attach(seen))))),
  )
  expect(bound()).toEqual(["/a", first, first])
  expect(Effect.runSync(attach(seen))).toEqual(nothing)
})

it("prefers the bound workspace when it attaches, the task's own when it captures", async () => {
  const both = Effect.sync(() =>
    WorkspaceContext.restore(second, () => [
      Effect.runSync(attach(WorkspaceRef)),
      EffectBridge.captureSync().workspace,
    ]),
  )
  expect(await Effect.runPromise(inside(both))).toEqual([second, first])
})

it("keeps the workspaces of interleaved work apart", async () => {
  const work = (workspace: WorkspaceID | undefined) =>
    Effect.gen(function* () {
      yield* Effect.yieldNow
      const plain = yield* EffectBridge.fromPromise(async () => {
        await new Promise((resolve) => setTimeout(resolve, 1))
        return WorkspaceContext.workspaceID
      })
      yield* Effect.yieldNow
      return [plain, yield* InstanceState.workspaceID]
    }).pipe(Effect.provideService(WorkspaceRef, workspace))
  const runs = [first, undefined, second].map((workspace) => Effect.runPromise(work(workspace)))
  const outer = WorkspaceContext.provide({ workspaceID: second, fn: () => Effect.runPromise(work(undefined)) })
  expect(await Promise.all([...runs, outer])).toEqual([
    [first, first],
    [undefined, undefined],
    [second, second],
    [second, second],
  ])
  await expect(
    Effect.runPromise(EffectBridge.fromPromise(() => Promise.reject(new Error("rejected")))),
  ).rejects.toThrow("rejected")
})
