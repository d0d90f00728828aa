// A revert that can't be made, with real Git and the real projections.
import { readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "@effect/vitest"
import { type AbsolutePath, RelativePath } from "@zodezidez/schema/base"
import * as Model from "@zodezidez/schema/model"
import * as SessionEvent from "@zodezidez/schema/session-event"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime, Effect, type Layer, Schema } from "effect"
import * as Database from "../database.ts"
import * as LayerNode from "../effect/layer-node.ts"
import * as Event from "../event.ts"
import * as Project from "../project.ts"
import * as Snapshot from "../snapshot.ts"
import { repository, writeFiles } from "../testing/git-repository.ts"
import { locationAt } from "../testing/location.ts"
import * as Create from "./create.ts"
import * as SessionProjector from "./projector.ts"
import * as SessionRevert from "./revert.ts"
import * as SessionStore from "./store.ts"

/**
 * Only the location and the database are replaced: the first points at the test's repository, the
 * second lives in memory, so each test starts with no sessions.
 */
const services = (directory: AbsolutePath) =>
  LayerNode.compile(
    LayerNode.group([Database.node, Event.node, Project.node, SessionStore.node, SessionProjector.node, Snapshot.node]),
    [
      locationAt(directory, { vcs: { type: "git", store: directory } }),
      [Database.node, Database.layerFromPath(":memory:")],
    ],
  )

/** A session with one step after `messageID`, which changed "a" and "b/c". */
const afterStep = Effect.fnUntraced(function* (directory: AbsolutePath) {
  // The order matters. The synthetic message is published before the step, so the step's message
  // lies after it and `plan` picks it up. The first capture holds "old", the second "new"; `files`
  // compares the two, and `Step.Ended` records the paths that a revert has to put back.
  const [events, snapshots] = [yield* Event.Service, yield* Snapshot.Service]
  const session = yield* (yield* Create.make)({ location: { directory } })
  const base = { sessionID: session.id, timestamp: yield* DateTime.now }
  const messageID = SessionMessage.ID.create()
  yield* events.publish(SessionEvent.Synthetic, { ...base, messageID, text: "" })
  const step = { ...base, assistantMessageID: SessionMessage.ID.create() }
  const model = Schema.decodeSync(Model.Ref)({ id: "m", providerID: "p" })
  const from = (yield* snapshots.capture())!
  yield* events.publish(SessionEvent.Step.Started, { ...step, agent: "build", model, snapshot: from })
  writeFiles(directory, { a: "new", "b/c": "new" })
  const files = yield* snapshots.files({ from, to: (yield* snapshots.capture())! })
  const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
  yield* events.publish(SessionEvent.Step.Ended, { ...step, finish: "stop", cost: 0, tokens, files })
  return { input: { session, messageID }, snapshots, from }
})

type Step = Effect.Success<ReturnType<typeof afterStep>>
type Services = Layer.Success<ReturnType<typeof services>>

/**
 * Runs the step and `body` under one set of services, so both see the same database. Once `body`
 * succeeds, "a" must still read "new", whether the case was a refusal, a failure, a preview or an
 * ignored file.
 */
const test = (name: string, body: (step: Step, path: AbsolutePath) => Effect.Effect<void, unknown, Services>) =>
  it.live(
    name,
    () => {
      const { path } = repository({ a: "old", "b/c": "old" })
      return Effect.flatMap(afterStep(path), (step) => body(step, path)).pipe(
        Effect.tap(() => Effect.sync(() => expect(readFileSync(join(path, "a"), "utf8")).toBe("new"))),
        Effect.provide(services(path)),
      )
    },
    60_000,
  )

test("touches no file when the current ones can't be recorded", ({ input, snapshots }) =>
  Effect.gen(function* () {
    // Only `capture` is replaced, so `stage` still gets as far as finding files to restore. It
    // then fails for want of `before`, ahead of `changeFiles`.
    const blind = { ...snapshots, capture: () => Effect.undefined }
    const error = yield* Effect.flip(Effect.provideService(SessionRevert.stage(input), Snapshot.Service, blind))
    expect(error._tag).toBe("Snapshot.Error")
  }))

// After a failed restore `changeFiles` only ends its begun record, so it rests on `restore` itself
// that "a" is "new" afterwards. `Staged` is published after the restore, which is why the session
// has no `revert`.
test("puts the files back when only some could be reverted", ({ input }, path) =>
  Effect.gen(function* () {
    // A restore removes no folder that has files in it.
    rmSync(join(path, "b/c"))
    writeFiles(path, { "b/c/mine": "mine" })
    expect(yield* Effect.flip(SessionRevert.stage(input))).toMatchObject({ message: "Failed to restore b/c" })
    expect((yield* (yield* SessionStore.Service).get(input.session.id))?.revert).toBeUndefined()
  }))

// `withoutIgnored` drops "a" from the plan, so "b/c" goes back to "old" while "a" stays "new".
// `toMatchObject` also compares array lengths, so a second entry would fail.
test("leaves a file alone that the project has begun to ignore", ({ input }, path) =>
  Effect.gen(function* () {
    writeFiles(path, { ".gitignore": "a\n" })
    expect((yield* SessionRevert.stage(input)).files).toMatchObject([{ path: "b/c" }])
  }))

test("previews without writing, and refuses a path outside the project and an id that is none", ({ snapshots, from }) =>
  Effect.gen(function* () {
    const plan = (id: string, ...paths: Array<string>) => ({
      files: new Map(paths.map((it) => [RelativePath.make(it), id])),
    })
    // The "+" gives the direction: the patch leads from the current "new" to the content in
    // `from`.
    expect(yield* snapshots.preview(plan(from, "a"))).toMatchObject([{ patch: expect.stringContaining("+old") }])
    expect((yield* Effect.flip(snapshots.restore(plan(from, "a", "../x")))).message).toBe(
      "Path escapes the project: ../x",
    )
    // Git can read an argument with leading dashes as an option, so such an id has to end in a
    // failed restore.
    expect((yield* Effect.flip(snapshots.restore(plan("--help", "a")))).operation).toBe("restore")
  }))
