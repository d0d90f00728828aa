/*
 * Checks, on real Git worktrees and with a mocked session store, that a move keeps work which
 * appears in the source while it runs. A listener writes a further file as soon as an event is
 * published, which `moveSession` does after it has applied the changes and before it discards
 * them. The move must then fail at its last step, with the carried change in both directories and
 * the late file still in the source.
 */
import { join } from "node:path"
import { expect, it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Layer } from "effect"
import * as LayerNode from "../effect/layer-node.ts"
import * as EventV2 from "../event.ts"
import * as ProjectV2 from "../project.ts"
import type { Info } from "../session/schema.ts"
import * as SessionStore from "../session/store.ts"
import { at, repository, temporaryFolder } from "../testing/git-repository.ts"
import * as MoveSession from "./move-session.ts"

/**
 * The mocked store reads this at each call, so the test can fill it in after the layer is built.
 */
let session: Partial<Info> | undefined
const store = Layer.mock(SessionStore.Service, {
  get: () => Effect.succeed(session as Info),
  place: ({ location }) => Effect.succeed(location),
})
const services = LayerNode.compile(LayerNode.group([MoveSession.node, EventV2.node, ProjectV2.node]), [
  [SessionStore.node, store],
])

it.live("discards nothing when the source is edited during the move", () =>
  Effect.gen(function* () {
    const source = repository({ file: "old" })
    const directory = AbsolutePath.make(join(temporaryFolder(), "second"))
    // A second worktree of the same repository, so that the destination passes the check of the
    // project.
    source.git("worktree", "add", "--detach", directory)
    source.write({ file: "carried" })
    const project = yield* (yield* ProjectV2.Service).resolve(source.path)
    session = { projectID: project.id, location: { directory: source.path } }
    yield* (yield* EventV2.Service).listen(() => Effect.sync(() => source.write({ late: "work" })))

    const { moveSession } = yield* MoveSession.Service
    const move = moveSession({ sessionID: SessionID.make("ses_1"), destination: { directory }, moveChanges: true })
    // `flip` turns the expected failure into a value, and a move that succeeds fails the test.
    expect(yield* Effect.flip(move)).toMatchObject({ _tag: "MoveSession.ResetSourceChangesError" })
    expect([source.text("late"), source.text("file"), at(directory).text("file")]).toEqual([
      "work",
      "carried",
      "carried",
    ])
  }).pipe(Effect.provide(services)),
)
