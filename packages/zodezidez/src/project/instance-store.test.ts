/*
 * Runs the store's real layer on a fake bootstrap and a fake project lookup, and judges it by the
 * order of events in a log. Two states write `+name` when they are set up and `-name` when they
 * are released, and a bus listener adds each announced disposal. The cases swap the gates to hold
 * a boot or a release midway, then overlap, interrupt or repeat calls. Lookups are numbered, so
 * `found-2` tells a fresh boot from the first.
 */
import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import type * as ProjectRecord from "@zodezidez/schema/project"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Deferred, Effect, Exit, Fiber, Layer, Scope } from "effect"
import { describe, expect } from "vitest"
import { type Frame, GlobalBus } from "../bus/global.ts"
import * as InstanceState from "../effect/instance-state.ts"
import { folder } from "../testing/folder.ts"
import * as Bootstrap from "./bootstrap-service.ts"
import * as InstanceStore from "./instance-store.ts"
import * as Project from "./project.ts"

const project = (id: string) =>
  ({ id: ProjectID.make(id), worktree: "/", sandboxes: [] }) as unknown as ProjectRecord.Info

/** A store whose boots and clean-ups are written down, and can be held up. */
const world = Effect.gen(function* () {
  const events: Array<string> = []
  // Read only when a boot or a release gets there, so a case can swap them between calls.
  const gates = { boot: Effect.void as Effect.Effect<void>, release: Effect.void as Effect.Effect<void> }
  let lookups = 0

  const states = yield* Effect.forEach(["first", "second"], (name) =>
    InstanceState.make(() =>
      Effect.acquireRelease(
        Effect.sync(() => events.push(`+${name}`)),
        () =>
          Effect.andThen(
            gates.release,
            Effect.sync(() => events.push(`-${name}`)),
          ),
      ),
    ),
  )
  // Suspended to read the gate anew at each boot. The gate comes before the states, so a boot that
  // dies there logs nothing.
  const bootstrap = Effect.suspend(() =>
    Effect.andThen(gates.boot, Effect.forEach(states, InstanceState.get, { discard: true })),
  )
  const services = Layer.mergeAll(
    Layer.succeed(Bootstrap.Service, { run: () => bootstrap }),
    Layer.succeed(Project.Service, {
      // Counts when the effect runs, so a boot with a given project leaves the number as it is.
      // `/top` ends up as the instance's worktree.
      fromDirectory: () => Effect.sync(() => ({ project: project(`found-${++lookups}`), sandbox: "/top" })),
    } as unknown as Project.Interface),
  )
  // The store gets a scope of its own, so `stop` can shut it down in the middle of a case.
  const scope = yield* Scope.make()
  const context = yield* Layer.buildWithScope(Layer.provide(InstanceStore.layer, services), scope)
  const store = yield* Effect.provideContext(InstanceStore.Service, context)

  const listen = ({ directory, project, payload }: Frame) => {
    const { type } = payload as { readonly type: string }
    if (type === "server.instance.disposed") events.push(`disposed ${directory} ${project}`)
  }
  // The bus is shared by the whole process, so the listener has to go when the case ends.
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on("event", listen)),
    () => Effect.sync(() => GlobalBus.off("event", listen)),
  )
  return { store, events, gates, stop: Scope.close(scope, Exit.void), directory: folder() }
})

const boot = ["+first", "+second"]
const cleanUp = ["-first", "-second"]

describe("the instance store", () => {
  it.effect("boots one instance for all who ask at once, disposes it once, and gives late comers a fresh one", () =>
    Effect.gen(function* () {
      const { store, events, gates, directory } = yield* world
      const link = join(folder(), "link")
      symlinkSync(directory, link)
      expect(yield* store.running(directory)).toBeUndefined()
      yield* store.disposeAll()
      // Even numbers ask through the link and odd ones directly, 25 each; both must resolve to one
      // entry.
      const requests = Array.from({ length: 50 }, (_, index) => store.load({ directory: index % 2 ? directory : link }))
      const [instance, ...others] = yield* Effect.all(requests, { concurrency: "unbounded" })
      expect(instance).toMatchObject({ directory, worktree: "/top", project: { id: "found-1" } })
      expect(others.every((other) => other === instance)).toBe(true)
      // `splice(0)` also empties the log, so the checks below start from nothing.
      expect(events.splice(0)).toEqual(boot)
      expect(yield* store.running(link)).toBe(instance)

      const gate = yield* Deferred.make<void>()
      gates.release = Deferred.await(gate)
      // Four ways to dispose of the same instance, all held at the gate; they must share one
      // disposal.
      const disposals = yield* Effect.forkChild(
        Effect.all([store.dispose(instance!), store.disposeDirectory(link), store.disposeAll(), store.disposeAll()], {
          concurrency: "unbounded",
        }),
      )
      // Lets the disposals begin first, so the late request finds one to wait for instead of the
      // old instance.
      yield* Effect.yieldNow
      const late = yield* Effect.forkChild(store.load({ directory }))
      yield* Effect.yieldNow
      expect(yield* store.running(directory)).toBeUndefined()
      expect(events).toEqual([])
      yield* Deferred.succeed(gate, undefined)
      yield* Fiber.join(disposals)
      expect((yield* Fiber.join(late)).project.id).toBe("found-2")
      // Sorted, since the order in which the two states are released doesn't matter here.
      expect(events.slice(0, 2).sort()).toEqual(cleanUp)
      expect(events.slice(2)).toEqual([`disposed ${directory} found-1`, ...boot])

      // The entry holds another instance by now, so disposing of the old one must leave it up.
      yield* store.dispose(instance!)
      expect(yield* store.load({ directory })).toBe(yield* Fiber.join(late))
    }),
  )

  it.effect("finishes a boot or a disposal that its caller gave up on", () =>
    Effect.gen(function* () {
      const { store, events, gates, directory } = yield* world
      const gate = yield* Deferred.make<void>()
      gates.boot = Deferred.await(gate)
      gates.release = Deferred.await(gate)
      // The caller is interrupted while the boot waits at the gate. The boot runs in the store's
      // scope, so it goes on.
      yield* Fiber.interrupt(yield* Effect.forkChild(store.load({ directory }), { startImmediately: true }))
      yield* Deferred.succeed(gate, undefined)
      const instance = yield* store.load({ directory })
      // A second boot would have made this `found-2`.
      expect(instance.project.id).toBe("found-1")

      const closing = yield* Deferred.make<void>()
      gates.release = Deferred.await(closing)
      yield* Fiber.interrupt(yield* Effect.forkChild(store.dispose(instance), { startImmediately: true }))
      yield* Deferred.succeed(closing, undefined)
      // The interrupted disposal still ran to its end, so this request boots anew.
      expect((yield* store.load({ directory })).project.id).toBe("found-2")
      expect(events.filter((event) => event.startsWith("disposed"))).toHaveLength(1)
    }),
  )

  it.effect("tells a failed boot to everybody who waited for it, and tries again for the next", () =>
    Effect.gen(function* () {
      const { store, events, gates, directory } = yield* world
      // The yield gives both requests time to wait for the same boot before it dies.
      gates.boot = Effect.andThen(Effect.yieldNow, Effect.die(new Error("broken")))
      const load = Effect.exit(store.load({ directory }))
      const exits = yield* Effect.all([load, load], { concurrency: "unbounded" })
      expect(exits.map(Exit.isFailure)).toEqual([true, true])
      yield* store.disposeDirectory(directory)
      expect(events).toEqual([])
      gates.boot = Effect.void
      // Both waiters shared the failed boot, which used up only `found-1`.
      expect((yield* store.load({ directory })).project.id).toBe("found-2")
    }),
  )

  it.effect("reloads: the old instance goes first, and nobody gets it any more", () =>
    Effect.gen(function* () {
      const { store, events, directory } = yield* world
      const old = yield* store.load({ directory })
      // With both worktree and project given, the reload makes no lookup.
      const input = { directory, worktree: "/given", project: project("given") }
      const [fresh, loaded] = yield* Effect.all([store.reload(input), store.load({ directory })], {
        concurrency: "unbounded",
      })
      expect(fresh).toEqual({ directory, worktree: "/given", project: input.project })
      expect(loaded).toBe(fresh)
      // The first four events are the old boot and its clean-up. The announcement names the
      // project given to the reload, not `found-1`.
      expect(events.slice(4)).toEqual([`disposed ${directory} given`, ...boot])

      yield* store.dispose(old)
      expect(events).toHaveLength(7)
      const other = folder()
      // Nothing is up in this directory, so the reload only boots, without an announcement.
      expect((yield* store.reload({ directory: other })).project.id).toBe("found-2")
      expect(events.slice(7)).toEqual(boot)
    }),
  )

  it.effect("disposes all that are up when it is asked to, also while it is still busy with an earlier request", () =>
    Effect.gen(function* () {
      const { store, gates, directory } = yield* world
      const start = { startImmediately: true }
      yield* store.load({ directory })
      const gate = yield* Deferred.make<void>()
      gates.boot = Deferred.await(gate)
      yield* Effect.forkChild(store.load({ directory: folder() }), start)
      // The boot above has already read its gate and stays held; only later boots run freely.
      gates.boot = Effect.void

      // Disposes of the first instance, then waits for the held boot.
      const earlier = yield* Effect.forkChild(store.disposeAll(), start)
      // This fresh instance isn't among the entries that the earlier run copied at its start, so
      // the later run has to dispose of it.
      yield* store.load({ directory })
      const later = yield* Effect.forkChild(store.disposeAll(), start)
      yield* Deferred.succeed(gate, undefined)
      yield* Fiber.joinAll([earlier, later])
      expect(yield* store.running(directory)).toBeUndefined()
    }),
  )

  it.effect("makes an instance the current one, and disposes all that are left when it stops", () =>
    Effect.gen(function* () {
      const { store, events, stop, directory } = yield* world
      expect(yield* store.provide({ directory }, InstanceState.directory)).toBe(directory)
      yield* store.load({ directory: folder() })
      // Closing the scope runs the store's finalizer, which disposes of both instances, each with
      // its own announcement and release.
      yield* stop
      expect(events.filter((event) => event.startsWith("disposed"))).toHaveLength(2)
      expect(events.filter((event) => event === "-first")).toHaveLength(2)
    }),
  )
})
