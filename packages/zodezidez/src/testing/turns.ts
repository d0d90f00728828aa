// A session in whose turns the agent has changed files, for what takes turns back.
import { readdirSync } from "node:fs"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { type Files, repository } from "@zodezidez/core/testing/git-repository"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import * as Config from "../config/config.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as SessionRevert from "../session/revert.ts"
import * as SessionRunState from "../session/run-state.ts"
import * as Session from "../session/session.ts"
import * as Snapshot from "../snapshot/index.ts"
import { assistantMessage, instance, partOf, userMessage, withDatabase } from "./session.ts"

/**
 * The services that `withTurns` needs for itself, together with those that a test may ask for in
 * its own effect.
 */
const nodes = LayerNode.group([Session.node, SessionRevert.node, SessionRunState.node, Snapshot.node])
/**
 * Stands in for the real settings with an empty object, so that the turns don't depend on what is
 * configured on the machine.
 */
const config = Layer.mock(Config.Service, { get: () => Effect.succeed({}) })

interface Turns {
  /** The project's files before the first turn. */
  readonly before: Files
  /** What each turn has written. */
  readonly turns: ReadonlyArray<Files>
}

/**
 * Plays the turns in a repository that starts with `before`, then hands `test` the outcome.
 * `messages` holds a question and an answer for each turn, in order: with the two default turns,
 * the second question is at index 2.
 */
export const withTurns = <A, E>(
  test: (chat: {
    readonly sessions: Session.Interface
    readonly reverts: SessionRevert.Interface
    readonly sessionID: Session.SessionID
    readonly messages: ReadonlyArray<V1.Info>
    readonly files: () => string
    readonly write: (files: Files) => void
    readonly path: string
  }) => Effect.Effect<A, E, SessionRunState.Service | Snapshot.Service>,
  { before, turns }: Turns = { before: { a: "0" }, turns: [{ a: "1" }, { a: "2", b: "2" }] },
) => {
  // The repository is made when `withTurns` is called, not when its effect runs, so a second run
  // of the same effect would start from files that are already changed.
  const { path, write, text } = repository(before)
  const names = () => readdirSync(path).filter((name) => name !== ".git")
  // One line to compare: files `a` and `b` that both hold `2` give `a:2 b:2`. Sorting makes it
  // independent of the order in which the directory is read.
  const files = () =>
    names()
      .map((name) => `${name}:${text(name)}`)
      .sort()
      .join(" ")

  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    const snapshots = yield* Snapshot.Service
    const sessionID = (yield* sessions.create()).id
    // Stores what a turn of the agent would leave behind. The first snapshot must come before
    // `write` and the second after it, as the patch part is worked out from the first hash.
    const turn = Effect.fnUntraced(function* (changes: Files) {
      const question = yield* sessions.updateMessage(userMessage(sessionID))
      yield* sessions.updatePart(partOf(question, { type: "text", text: "Change it" }))
      const answer = yield* sessions.updateMessage(assistantMessage(question))
      const hash = (yield* snapshots.track())!
      yield* sessions.updatePart(partOf(answer, { type: "step-start", snapshot: hash }))
      write(changes)
      const { tokens } = answer
      const end = {
        type: "step-finish",
        reason: "stop",
        cost: 0,
        tokens,
        snapshot: (yield* snapshots.track())!,
      } as const
      yield* sessions.updatePart(partOf(answer, end))
      yield* sessions.updatePart(partOf(answer, { type: "patch", ...(yield* snapshots.patch(hash)) }))
      return [question, answer]
    })
    // `forEach` runs the turns one after another, so the first snapshot of a turn contains what
    // the turns before it wrote.
    const messages = (yield* Effect.forEach(turns, turn)).flat()
    const reverts = yield* SessionRevert.Service
    return yield* test({ sessions, reverts, sessionID, messages, files, write, path })
  }).pipe(
    Effect.provideService(InstanceRef, instance(path, { worktree: path })),
    Effect.provide(withDatabase(nodes, [[Config.node, config]])),
  )
}
