/*
 * Takes one snapshot of a temporary repository, then moves the test clock on until Git lists no
 * ref in the snapshot directory. The capture itself is what sets the expiry going.
 */
import { execFileSync } from "node:child_process"
import { expect, it } from "@effect/vitest"
import { Effect } from "effect"
import * as TestClock from "effect/testing/TestClock"
import * as LayerNode from "./effect/layer-node.ts"
import * as FSUtil from "./fs-util.ts"
import { locate } from "./git/snapshot-directory.ts"
import * as Global from "./global.ts"
import * as Location from "./location.ts"
import * as Snapshot from "./snapshot.ts"
import { repository } from "./testing/git-repository.ts"
import { locationAt } from "./testing/location.ts"

it.effect(
  "forgets a snapshot after a week, with no instance of the first generation",
  () => {
    const { path } = repository({ a: "a" })
    const services = LayerNode.group([Snapshot.node, FSUtil.node, Location.node])
    return Effect.gen(function* () {
      const snapshot = yield* (yield* Snapshot.Service).capture()
      // These must be the values that the service passes to `locate`, or another directory would
      // be looked at.
      const checkout = { data: Global.Path.data, project: (yield* Location.Service).project.id, worktree: path }
      const { directory } = yield* locate(yield* FSUtil.Service, checkout)
      // `for-each-ref` prints a line for each ref, so an empty text means that nothing is kept.
      const kept = () => execFileSync("git", ["--git-dir", directory, "for-each-ref"], { encoding: "utf8" })
      expect(kept()).toContain(snapshot)
      while (kept() !== "") {
        yield* TestClock.adjust("9 days")
        // Git runs in real time, which the test clock doesn't move, so each round gives it 50 real
        // milliseconds.
        yield* TestClock.withLive(Effect.sleep(50))
      }
    }).pipe(Effect.provide(LayerNode.compile(services, [locationAt(path, { vcs: { type: "git", store: path } })])))
  },
  60_000,
)
