/*
 * Exercises the loading, replacing, waiting for and removing of plugins in a location at
 * "/project", with the plugin service and the command registry as its parts. A load registers a
 * named command, so the list of names shows which registrations are still alive, while the
 * recorded events show which loads were completed. The steps of one test share a single service
 * instance, so their order matters. Failures, defects included, are turned into text and compared
 * as plain values.
 */
import { it } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber } from "effect"
import { expect } from "vitest"
import * as Command from "./command.ts"
import * as LayerNode from "./effect/layer-node.ts"
import type { Host } from "./plugin/host.ts"
import { fromPromise } from "./plugin/promise.ts"
import * as Plugin from "./plugin.ts"
import { recordEvents } from "./testing/location.ts"
import { servicesAt } from "./testing/services.ts"

const [a, b] = [Plugin.ID.make("a"), Plugin.ID.make("b")]
const adds = (name: string) => (host: Host) => host.command.transform((draft) => draft.update(name, () => {}))
const names = Command.Service.use(({ list }) => Effect.map(list(), (all) => all.map(({ name }) => name)))
/**
 * Gives false when the task succeeds. A failure with "no" gives "no", and a defect gives the text
 * of its error, with "Error: " in front.
 */
const failureOf = (task: Effect.Effect<unknown, unknown>) =>
  Effect.map(Effect.exit(task), (exit) => Exit.isFailure(exit) && String(Cause.squash(exit.cause)))

const test = (
  name: string,
  body: (
    plugins: Plugin.Interface,
    added: () => unknown,
  ) => Generator<Effect.Effect<any, any, Command.Service>, void, any>,
) =>
  it.effect(name, () => {
    const { events, replacement } = recordEvents()
    const added = () => events.filter(({ type }) => type === "plugin.added").map(({ data }) => data)
    return Plugin.Service.use((plugins) => Effect.gen(() => body(plugins, added))).pipe(
      Effect.provide(servicesAt("/project", LayerNode.group([Plugin.node, Command.node]), replacement)),
    )
  })

test("a plugin that is replaced comes last, and one that is removed leaves nothing", function* (plugins, added) {
  yield* plugins.add(a, adds("old"))
  yield* plugins.add(b, adds("other"))
  // This unloads the first "a" before it loads the new one, so "old" is gone and "new" is
  // registered after "other".
  yield* plugins.add(a, adds("new"))
  expect(yield* names).toEqual(["other", "new"])
  yield* plugins.remove(b)
  expect(yield* names).toEqual(["new"])
  expect(added()).toEqual([{ id: "a" }, { id: "b" }, { id: "a" }])
})

test("waits end with the load, or with its failure until a later one succeeds", function* (plugins, added) {
  // It has to wait before the load begins, so that the failure wakes it. Started later, it would
  // read the stored failure, which the second wait below covers.
  const waiting = yield* Effect.forkChild(failureOf(plugins.wait(a)), { startImmediately: true })
  expect(yield* failureOf(plugins.add(a, (host) => Effect.andThen(adds("lost")(host), Effect.fail("no"))))).toBe("no")
  // No event was recorded, because one is published after a load has succeeded.
  expect([yield* Fiber.join(waiting), yield* failureOf(plugins.wait(a)), added()]).toEqual(["no", "no", []])
  yield* plugins.add(a, adds("kept"))
  yield* plugins.wait(a)
  expect(yield* names).toEqual(["kept"])
})

test("a load may not add or remove its own plugin", function* (plugins) {
  // While a is loading it adds b, whose load adds a again. The defect travels up through both
  // loads.
  const circle = (host: Host) =>
    host.plugin.add({ id: "b", effect: (host) => host.plugin.add({ id: "a", effect: () => Effect.void }) })
  expect(yield* failureOf(plugins.add(a, circle))).toBe("Error: Plugin load cycle detected for a")
  expect(yield* failureOf(plugins.add(a, (host) => host.plugin.remove("a")))).toBe(
    "Error: Cannot remove plugin a while it is loading",
  )
})

test("a source of another form fails the transform", function* (plugins) {
  const load = (host: Host) => host.skill.transform((draft) => draft.source({ type: "folder" } as never))
  expect(yield* failureOf(plugins.add(a, load))).toBeTruthy()
})

test("a plugin in promise form registers during and after its setup", function* (plugins) {
  let later = async () => {}
  const { effect } = fromPromise({
    id: "a",
    setup: async (host) => {
      const first = await host.command.transform(async (draft) =>
        draft.update(await Promise.resolve("first"), () => {}),
      )
      // Registered after the load has ended, "second" still belongs to the plugin's scope, so the
      // removal below takes it away too.
      later = async () => {
        await host.command.transform((draft) => draft.update("second", () => {}))
        await first.dispose()
      }
    },
  })
  yield* plugins.add(a, effect)
  expect(yield* names).toEqual(["first"])
  yield* Effect.promise(later)
  expect(yield* names).toEqual(["second"])
  yield* plugins.remove(a)
  expect(yield* names).toEqual([])
})
