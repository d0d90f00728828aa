/*
 * Follows sets of location services from building to release. Most tests use a small world of one
 * global and one local service, whose numbered names and event list show which instance answered
 * and when it came or went; the last two run the server's own services over an in-memory database.
 * Idle time passes on the test clock, so an hour costs nothing, while a terminal's process runs in
 * real time and has to be polled.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Context, Deferred, Effect, Fiber, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as Database from "./database.ts"
import { makeGlobalNode, makeLocationNode } from "./effect/app-node.ts"
import { build, builder } from "./effect/app-node-builder.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as Location from "./location.ts"
import * as LocationServiceMap from "./location-service-map.ts"
import { locationServiceMapBuilder } from "./location-services.ts"
import * as Pty from "./pty.ts"
import { repository } from "./testing/git-repository.ts"

class Shared extends Context.Service<Shared, { readonly number: number }>()("test/Shared") {}
class Local extends Context.Service<Local, { readonly text: string }>()("test/Local") {}

/**
 * The small world binds a location to plain values and looks nothing up on disk, so these
 * directories need not exist.
 */
const [a, b] = ["/a", "/b"].map((path) => ({ directory: AbsolutePath.make(path) })) as [Location.Ref, Location.Ref]
const aInWorkspace = { ...a, workspaceID: WorkspaceID.make("wrk_1") }

/** A location set of two services that write down when they are built and released. */
const world = (before: Effect.Effect<void> = Effect.void) => {
  const events: Array<string> = []
  // The release is written down when the surrounding scope closes, so the order of the events is
  // the order of the lifetimes.
  const scoped = <A>(name: string, value: A) =>
    Effect.acquireRelease(
      Effect.sync(() => {
        events.push(`+${name}`)
        return value
      }),
      () => Effect.sync(() => events.push(`-${name}`)),
    )
  // `localBuilt` counts over all locations of a world: after `/a 1` and `/b 2`, a rebuilt `/a` is
  // number 3.
  let [sharedBuilt, localBuilt] = [0, 0]
  // Suspended so that the counter goes up when the layer is built, not when it is described.
  const sharedLayer = Layer.effect(
    Shared,
    Effect.suspend(() => scoped("shared", { number: ++sharedBuilt })),
  )
  const localLayer = Layer.effect(
    Local,
    Effect.gen(function* () {
      // Comes before the counter, so a build that fails here uses up no number.
      yield* before
      const { number } = yield* Shared
      const { directory, workspaceID } = yield* Location.Service
      // Without a workspace the undefined part drops out: `/a 1`, as against `/a wrk_1 2`.
      const name = [directory, workspaceID, ++localBuilt].filter(Boolean).join(" ")
      return yield* scoped(name, { text: `${name} of ${number}` })
    }),
  )
  const shared = makeGlobalNode({ service: Shared, layer: sharedLayer, deps: [] })
  const local = makeLocationNode({ service: Local, layer: localLayer, deps: [shared, Location.node] })
  const bind = (reference: Location.Ref) => {
    const project = { id: ProjectID.make("global"), directory: AbsolutePath.make("/") }
    const place = { ...reference, project }
    const layer = Layer.succeed(Location.Service, { ...place, current: Effect.succeed(place) })
    return makeLocationNode({ service: Location.Service, layer, deps: [] })
  }
  const build = builder(locationServiceMapBuilder({ services: LayerNode.group([Location.node, local]), bind }))
  return { events, shared, build }
}

const app = makeGlobalNode({ name: "app", layer: Layer.empty, deps: [LocationServiceMap.node] })
const root = LayerNode.group([LocationServiceMap.node, app])

/**
 * Borrows the set for one short read; from then on the set is idle unless something else has it.
 * The cast is needed because the map's type does not know `Local`.
 */
const textOf = (reference: Location.Ref) =>
  Effect.map(Local, ({ text }) => text).pipe(
    Effect.provide(LocationServiceMap.get(reference) as Layer.Layer<any, never, LocationServiceMap.Service>),
  )

describe("location sets", () => {
  it.effect("are one for each location, over one instance of each global service", () => {
    const { events, shared, build } = world()
    // The logger is provided outside the graph because sets are built in the context that the map
    // captured when it was made; a logger added further in would not see their lines.
    const lines: Array<unknown> = []
    return Effect.gen(function* () {
      // An undefined workspace vanishes from the JSON key, so both requests wait for the same
      // build.
      expect(yield* Effect.all([textOf(a), textOf({ ...a, workspaceID: undefined })], { concurrency: 2 })).toEqual([
        "/a 1 of 1",
        "/a 1 of 1",
      ])
      expect(yield* textOf(aInWorkspace)).toBe("/a wrk_1 2 of 1")
      expect(yield* textOf(b)).toBe("/b 3 of 1")
      expect((yield* Shared).number).toBe(1)
      expect(events).toEqual(["+shared", "+/a 1", "+/a wrk_1 2", "+/b 3"])
      // One line for each set that was built, not for each of the four requests.
      expect(lines).toEqual(
        [a, aInWorkspace, b].map((location) => ["booting location services", expect.objectContaining(location)]),
      )
    }).pipe(
      Effect.provide(build(LayerNode.group([root, shared]))),
      Effect.provide(Logger.layer([Logger.make(({ message }) => lines.push(message))])),
    )
  })

  it.effect("are released after an hour without use; the global services stay with the map", () => {
    const { events, build } = world()
    return Effect.gen(function* () {
      yield* Effect.gen(function* () {
        yield* textOf(a)
        // Has `b` until minute 90, so its idle hour would end at minute 150, after the last check
        // inside.
        const busy = yield* Effect.forkChild(Effect.sleep("90 minutes").pipe(Effect.provide(LocationServiceMap.get(b))))
        yield* TestClock.adjust("59 minutes")
        // Starts the idle hour of `a` again at minute 59. At minute 118 it is still up, and at 119
        // it goes.
        yield* textOf(a)
        yield* TestClock.adjust("59 minutes")
        expect(events).toEqual(["+shared", "+/a 1", "+/b 2"])
        yield* TestClock.adjust("1 minute")
        yield* Fiber.join(busy)
        expect(events.splice(0)).toEqual(["+shared", "+/a 1", "+/b 2", "-/a 1"])
        expect(yield* textOf(a)).toBe("/a 3 of 1")
      }).pipe(Effect.provide(build(root)))
      expect(events.slice(0, 1)).toEqual(["+/a 3"])
      // Sorted because the order among the sets is left open; what counts is that the shared
      // service, whose scope is older, goes after both.
      expect(events.slice(1, 3).sort()).toEqual(["-/a 3", "-/b 2"])
      expect(events.slice(3)).toEqual(["-shared"])
    })
  })

  it.effect("are forgotten at once but released only after their last task", () => {
    const { events, build } = world()
    return Effect.gen(function* () {
      const gate = yield* Deferred.make<void>()
      const map = yield* LocationServiceMap.Service
      const task = yield* Effect.forkChild(Deferred.await(gate).pipe(Effect.provide(map.get(a))), {
        startImmediately: true,
      })
      // Shares the set that the task asked for, and so returns only once it is built.
      yield* textOf(a)
      yield* map.invalidate(a)
      // The old set is out of the map but still in the task's hands: number 2 is built and number
      // 1 is not yet released.
      expect(yield* textOf(a)).toBe("/a 2 of 1")
      expect(events).toEqual(["+shared", "+/a 1", "+/a 2"])
      yield* Deferred.succeed(gate, undefined)
      yield* Fiber.join(task)
      expect(events.at(-1)).toBe("-/a 1")
    }).pipe(Effect.provide(build(root)))
  })

  it.effect("stay while somebody holds their location, and are followed by new ones when they are invalidated", () => {
    const { events, build } = world()
    return Effect.gen(function* () {
      const map = yield* LocationServiceMap.Service
      const holder = yield* Effect.forkChild(map.hold(a), { startImmediately: true })
      // `hold` waits a second before it takes the set, then has it for longer than the idle hour.
      yield* TestClock.adjust("90 minutes")
      expect(events).toEqual(["+shared", "+/a 1"])
      yield* map.invalidate(a)
      // The holder lets go of the old set first and builds again after its one second of delay,
      // hence this order.
      yield* TestClock.adjust("1 second")
      expect(events.slice(2)).toEqual(["-/a 1", "+/a 2"])
      yield* Fiber.interrupt(holder)
      yield* TestClock.adjust("1 hour")
      expect(events.at(-1)).toBe("-/a 2")
    }).pipe(Effect.provide(build(root)))
  })

  it.effect("are tried again after a failure", () => {
    let broken = true
    // Suspended so that the flag is read at each build.
    const { build } = world(Effect.suspend(() => (broken ? Effect.die(new Error("broken")) : Effect.void)))
    return Effect.gen(function* () {
      expect((yield* Effect.exit(textOf(a)))._tag).toBe("Failure")
      broken = false
      expect(yield* textOf(a)).toBe("/a 1 of 1")
    }).pipe(Effect.provide(build(root)))
  })
})

describe("the builder", () => {
  it.effect("gives the replacements of a graph to its location sets", () => {
    const { shared, build } = world()
    return Effect.gen(function* () {
      // The replacement reaches the global part that was hoisted out of the set, so 7 comes from
      // the given layer and not from the counter.
      expect(yield* textOf(a)).toBe("/a 1 of 7")
    }).pipe(Effect.provide(build(root, [[shared, Layer.succeed(Shared, { number: 7 })]])))
  })

  it("leaves a map that the caller binds, and a bare compile without one fails", () => {
    const given = LocationServiceMap.Service.of({
      get: () => Layer.empty as never,
      hold: () => Effect.never,
      has: () => Effect.succeed(false),
      invalidate: () => Effect.void,
    })
    const layer = world().build(root, [[LocationServiceMap.node, Layer.succeed(LocationServiceMap.Service, given)]])
    // Compared by identity, which shows that the builder put no map of its own in place of the
    // given one.
    expect(Effect.runSync(Effect.provide(Effect.service(LocationServiceMap.Service), layer))).toBe(given)
    expect(() => LayerNode.compile(root)).toThrow("Unbound layer node: @zodezidez/example/LocationServiceMap")
  })

  it.effect("gives the server's own sets, each bound to its directory and project", () => {
    const { path } = repository({ "src/a": "" })
    // A folder below the top of the repository, to tell the location's directory from that of its
    // project.
    const directory = AbsolutePath.make(`${path}/src`)
    return Effect.gen(function* () {
      const location = yield* Effect.provide(Effect.service(Location.Service), LocationServiceMap.get({ directory }))
      expect(location).toMatchObject({ directory, project: { directory: path }, vcs: { store: `${path}/.git` } })
    }).pipe(Effect.provide(build(LocationServiceMap.node, [[Database.node, Database.layerFromPath(":memory:")]])))
  })

  it.effect("keeps the services of a running terminal until it ends or the location is invalidated", () => {
    const reference = { directory: AbsolutePath.make(repository().path) }
    return Effect.gen(function* () {
      const map = yield* LocationServiceMap.Service
      // Takes the set anew for each call, so between calls nothing but the terminal itself can
      // keep it.
      const pty = <A, E>(use: (pty: Pty.Interface) => Effect.Effect<A, E>) =>
        Effect.provide(Pty.Service.use(use), map.get(reference))
      // `read x` keeps the shell waiting until a line arrives. This is an effect, run twice below,
      // and starts a new terminal each time.
      const start = pty((service) => service.create({ command: "/bin/sh", args: ["-c", "read x"] }))
      const states = Effect.map(
        pty((service) => service.list()),
        (terminals) => terminals.map(({ status }) => status),
      )
      const { id } = yield* start
      yield* TestClock.adjust("61 minutes")
      expect(yield* states).toEqual(["running"])
      yield* pty((service) => service.write(id, "\n"))
      // The test clock does not move the real process, so this waits in real time.
      while ((yield* states).includes("running")) yield* Effect.promise(() => sleep(5))
      // With the terminal ended, the set is idle for more than its hour, and the list comes from a
      // new set.
      yield* TestClock.adjust("61 minutes")
      expect(yield* states).toEqual([])

      yield* start
      // Here the terminal still runs, but invalidating closes its hold too, and the next call gets
      // a new set at once.
      yield* map.invalidate(reference)
      expect(yield* states).toEqual([])
    }).pipe(Effect.provide(build(LocationServiceMap.node, [[Database.node, Database.layerFromPath(":memory:")]])))
  })
})
