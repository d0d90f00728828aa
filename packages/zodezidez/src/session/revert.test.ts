import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { repository } from "@zodezidez/core/testing/git-repository"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import { expect } from "vitest"
import * as Config from "../config/config.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as Snapshot from "../snapshot/index.ts"
import { assistantMessage, instance, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as SessionRevert from "./revert.ts"
import * as SessionRunState from "./run-state.ts"
import * as Session from "./session.ts"

const nodes = LayerNode.group([Session.node, SessionRevert.node, SessionRunState.node, Snapshot.node])
const config = Layer.mock(Config.Service, { get: () => Effect.succeed({}) })

/** A session with two turns, in each of which the agent has changed files. */
const withTurns = <A, E>(
  test: (chat: {
    readonly sessions: Session.Interface
    readonly reverts: SessionRevert.Interface
    readonly sessionID: Session.SessionID
    readonly messages: ReadonlyArray<V1.Info>
    readonly files: () => string
    readonly write: (files: Record<string, string>) => void
  }) => Effect.Effect<A, E, SessionRunState.Service>,
) => {
  const { path, write, text } = repository({ a: "0" })
  const names = () => readdirSync(path).filter((name) => name !== ".git")
  const files = () =>
    names()
      .map((name) => `${name}:${text(name)}`)
      .sort()
      .join(" ")

  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    const snapshots = yield* Snapshot.Service
    const sessionID = (yield* sessions.create()).id
    const turn = Effect.fnUntraced(function* (changes: Record<string, string>) {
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
    const messages = [...(yield* turn({ a: "1" })), ...(yield* turn({ a: "2", b: "2" }))]
    return yield* test({ sessions, reverts: yield* SessionRevert.Service, sessionID, messages, files, write })
  }).pipe(
    Effect.provideService(InstanceRef, instance(path, { worktree: path })),
    Effect.provide(withDatabase(nodes, [[Config.node, config]])),
  )
}

it.live("takes messages and files back, and brings them again", () =>
  withTurns(({ sessions, reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      const messageID = messages[2]!.id
      const reverted = yield* reverts.revert({ sessionID, messageID })
      expect(files()).toBe("a:1")
      expect(reverted).toMatchObject({ revert: { messageID }, summary: { additions: 2, deletions: 1, files: 2 } })
      expect(reverted.revert?.diff).toContain("-2")
      const document = join(Global.Path.data, "storage", "session_diff", `${sessionID}.json`)
      expect(JSON.parse(readFileSync(document, "utf8"))).toMatchObject([{ file: "a" }, { file: "b" }])

      // Further back: the way forward is still the one to where the first revert began.
      const further = yield* reverts.revert({ sessionID, messageID: messages[1]!.id })
      expect(files()).toBe("a:0")
      expect(further.revert).toMatchObject({ messageID: messages[0]!.id, snapshot: reverted.revert!.snapshot })
      expect(yield* sessions.messages({ sessionID })).toHaveLength(4)

      expect(yield* reverts.unrevert({ sessionID })).not.toHaveProperty("revert")
      expect(files()).toBe("a:2 b:2")
      const unchanged = yield* sessions.get(sessionID)
      expect(yield* reverts.unrevert({ sessionID })).toEqual(unchanged)
      expect(yield* reverts.revert({ sessionID, messageID: Session.MessageID.ascending() })).toEqual(unchanged)
    }),
  ),
)

it.live("brings back the agent's files only", () =>
  withTurns(({ reverts, sessionID, messages, files, write }) =>
    Effect.gen(function* () {
      write({ mine: "1" })
      yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
      write({ mine: "2" })
      yield* reverts.revert({ sessionID, messageID: messages[0]!.id })
      expect(files()).toBe("a:0 mine:2")
      yield* reverts.unrevert({ sessionID })
      expect(files()).toBe("a:2 b:2 mine:2")
    }),
  ),
)

it.live("removes what was taken back when work goes on", () =>
  withTurns(({ sessions, reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      yield* reverts.cleanup(yield* sessions.get(sessionID))
      expect(yield* sessions.messages({ sessionID })).toHaveLength(4)
      yield* reverts.cleanup(yield* reverts.revert({ sessionID, messageID: messages[2]!.id }))
      expect((yield* sessions.messages({ sessionID })).map(({ info }) => info.id)).toEqual(
        messages.slice(0, 2).map(({ id }) => id),
      )
      expect(yield* sessions.get(sessionID)).not.toHaveProperty("revert")
      expect(files()).toBe("a:1")
    }),
  ),
)

it.live("leaves a session alone that is at work", () =>
  withTurns(({ reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      const runs = yield* SessionRunState.Service
      yield* Effect.forkChild(
        runs.ensureRunning(sessionID, Effect.never, () => Effect.never),
        { startImmediately: true },
      )
      for (const attempt of [
        reverts.revert({ sessionID, messageID: messages[0]!.id }),
        reverts.unrevert({ sessionID }),
      ]) {
        expect(yield* Effect.flip(attempt)).toMatchObject({ _tag: "SessionBusyError", sessionID })
      }
      expect(files()).toBe("a:2 b:2")
    }),
  ),
)
