/*
 * Takes one instance's environment through an addition, a removal and a disposal, and checks that
 * a second directory and the process itself notice none of it.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect } from "effect"
import { expect } from "vitest"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as Env from "./index.ts"

const at = (directory: string) =>
  Effect.provideService(InstanceRef, { directory, worktree: "/", project: {} } as InstanceContext)

it.effect("gives every instance its own variables, until it is disposed", () =>
  Effect.gen(function* () {
    const env = yield* Env.Service
    const home = process.env.HOME
    // Fetched before the changes on purpose: the expectation below holds only because `all` hands
    // out the live record.
    const all = yield* env.all().pipe(at("/a"))
    yield* env.set("ADDED", "value").pipe(at("/a"))
    yield* env.remove("HOME").pipe(at("/a"))
    expect([all.ADDED, all.HOME]).toEqual(["value", undefined])
    expect(yield* env.get("ADDED").pipe(at("/b"))).toBeUndefined()
    expect(yield* env.get("HOME").pipe(at("/b"))).toBe(home)
    expect([process.env.ADDED, process.env.HOME]).toEqual([undefined, home])
    yield* Effect.promise(() => disposeInstance("/a"))
    // Disposal dropped the changed copy, so this read makes a new one from the process's
    // variables.
    expect(yield* env.get("ADDED").pipe(at("/a"))).toBeUndefined()
  }).pipe(Effect.provide(LayerNode.compile(Env.node))),
)
