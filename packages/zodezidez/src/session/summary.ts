// Which files the agent changed while it answered a message. The changes are kept on that message; clients ask for them.
import { isDeepStrictEqual } from "node:util"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as KeyedMutex from "@zodezidez/core/util/keyed-mutex"
import * as SharedRun from "@zodezidez/core/util/shared-run"
import { optional } from "@zodezidez/schema/base"
import type * as FileDiff from "@zodezidez/schema/file-diff"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Context, Effect, flow, Layer, Schedule, Schema } from "effect"
import * as Config from "../config/config.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Snapshot from "../snapshot/index.ts"
import { unquoteGitPath } from "./git-path.ts"
import * as MessageV2 from "./message-v2.ts"
import * as SessionRunState from "./run-state.ts"
import { MessageID, SessionID } from "./schema.ts"
import * as Session from "./session.ts"

export { unquoteGitPath } from "./git-path.ts"

export const DiffInput = Schema.Struct({ sessionID: SessionID, messageID: optional(MessageID) })
export type DiffInput = typeof DiffInput.Type

type Changes = ReadonlyArray<FileDiff.Info>

/** What a user message began. */
interface Turn {
  readonly sessionID: SessionID
  readonly messageID: MessageID
}

export interface Interface {
  /** Compares the files before and after the turn that a user message began, and keeps the changes on the message. */
  readonly summarize: (turn: Turn) => Effect.Effect<void>
  /** What `summarize` has kept; nothing for other messages than the user's. */
  readonly diff: (input: DiffInput) => Effect.Effect<Changes>
  /** The changes from the first step in a list of messages to the last. */
  readonly computeDiff: (input: { readonly messages: ReadonlyArray<V1.WithParts> }) => Effect.Effect<Changes>
}

const none = { additions: 0, deletions: 0, files: 0 }

/** A longer record is not made anew after each step, but when the session rests. */
const MAX_LIVE_LENGTH = 100_000
/** It waits no longer than that. */
const MAX_WAIT = "1 minute"
/** The record of a step with so many files is long in any case. */
const MAX_LIVE_FILES = 1000

const hasManyFiles = ({ parts }: V1.WithParts) =>
  parts.some((part) => part.type === "patch" && part.files.length > MAX_LIVE_FILES)
const lengthOf = (changes: Changes) =>
  changes.reduce((sum, { file = "", patch = "" }) => sum + file.length + patch.length + 80, 0)

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionSummary") {}

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const database = yield* Database.Service
  const events = yield* EventV2Bridge.Service
  const sessions = yield* Session.Service
  const snapshots = yield* Snapshot.Service
  const runs = yield* SessionRunState.Service
  const turns = yield* KeyedMutex.make
  const share = SharedRun.make<boolean, Effect.Error<ReturnType<typeof record>>>()
  const read = Effect.provideService(Database.Service, database)

  const computeDiff = Effect.fn("SessionSummary.computeDiff")(function* (
    input: Parameters<Interface["computeDiff"]>[0],
  ) {
    const parts = input.messages.flatMap((message) => message.parts)
    const from = parts.find((part) => part.type === "step-start" && part.snapshot) as V1.StepStartPart | undefined
    const to = parts.findLast((part) => part.type === "step-finish" && part.snapshot) as V1.StepFinishPart | undefined
    return from?.snapshot && to?.snapshot ? yield* snapshots.diffFull(from.snapshot, to.snapshot) : []
  })

  const userMessage = (sessionID: SessionID, messageID: MessageID) =>
    read(MessageV2.get({ sessionID, messageID })).pipe(
      Effect.map(({ info }) => (info.role === "user" ? info : undefined)),
      Effect.catchTag("NotFoundError", () => Effect.undefined),
    )

  /** Waits until the session rests, or the server closes. */
  const rest = (sessionID: SessionID) =>
    Effect.isFailure(runs.assertNotBusy(sessionID)).pipe(
      Effect.repeat({ while: (isBusy) => isBusy, schedule: Schedule.spaced("100 millis") }),
      Effect.timeoutOption(MAX_WAIT),
      Effect.interruptible,
      Effect.exit,
    )

  /** Tells whether the record is kept now. A long one is only when it is due. */
  const record = Effect.fnUntraced(function* ({ sessionID, messageID }: Turn, isDue: boolean) {
    const { workspaceID } = yield* sessions.get(sessionID)
    const turn: Array<V1.WithParts> = []
    const visit = (message: V1.WithParts) => {
      const { info } = message
      if (info.id === messageID || (info.role === "assistant" && info.parentID === messageID)) turn.push(message)
      return info.id === messageID
    }
    yield* read(MessageV2.walk(sessionID, visit, { withoutDiffs: true }))
    if (turn.at(-1)?.info.role !== "user") return true
    if (!isDue && turn.some(hasManyFiles)) return false
    const diffs = yield* computeDiff({ messages: turn.reverse() })
    if (!isDue && lengthOf(diffs) > MAX_LIVE_LENGTH) return false
    // Everybody else gets a turn before a long list is written.
    yield* Effect.yieldNow

    const store = Effect.gen(function* () {
      // Of a session that has moved meanwhile, another server may write the history.
      if ((yield* sessions.get(sessionID)).workspaceID !== workspaceID) return
      // A revert may have removed the message meanwhile.
      const message = yield* userMessage(sessionID, messageID)
      // The changes hold whole files, and each update of the message is kept as an event.
      if (!message || isDeepStrictEqual(message.summary?.diffs, diffs)) return
      yield* sessions.updateMessage({ ...message, summary: { ...message.summary, diffs } })
    })
    yield* database.db.transaction(() => store, { behavior: "immediate" })
    return true
  })

  return Service.of({
    summarize: Effect.fn("SessionSummary.summarize")(
      function* (turn) {
        const { sessionID, messageID } = turn
        // Only a revert has changes to show on the session itself, and it may have come since the step ended.
        const { revert, summary } = yield* sessions.get(sessionID)
        if (!revert) {
          if (!isDeepStrictEqual(summary, none)) yield* sessions.setSummary({ sessionID, summary: none })
          yield* events.publish(Session.Event.Diff, { sessionID, diff: [] })
        }
        if ((yield* config.get()).snapshot === false) return

        // Whoever comes while a record waits has no need of another: the changes of their step will be in it.
        const recordAfter = (wait: Effect.Effect<unknown>, isDue: boolean) =>
          share(messageID, (begin) =>
            Effect.andThen(wait, turns.withLock(sessionID)(Effect.andThen(begin, record(turn, isDue)))),
          )
        const isKept = yield* recordAfter(Effect.void, false)
        if (!isKept) yield* recordAfter(rest(sessionID), true)
      },
      // To its end, also while the server closes: nobody would make the record later.
      flow(Effect.orDie, Effect.uninterruptible),
    ),

    diff: Effect.fn("SessionSummary.diff")(function* ({ sessionID, messageID }) {
      if (!messageID) return []
      yield* sessions.get(sessionID)
      const { summary } = (yield* userMessage(sessionID, messageID)) ?? {}
      return (summary?.diffs ?? []).map((diff) => (diff.file ? { ...diff, file: unquoteGitPath(diff.file) } : diff))
    }, Effect.orDie),

    computeDiff,
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, Database.node, EventV2Bridge.node, Session.node, SessionRunState.node, Snapshot.node],
})
