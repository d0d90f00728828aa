// Takes a session back to an earlier point, together with the files that the agent has changed since. The user can undo
// that until work goes on; then the messages that were taken back are removed.
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as RevertPlan from "@zodezidez/core/snapshot/revert-plan"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import { optional } from "@zodezidez/schema/base"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Context, Effect, Layer, Schema } from "effect"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Snapshot from "../snapshot/index.ts"
import * as Storage from "../storage/storage.ts"
import * as Abandoned from "./abandoned.ts"
import { findRemoved, findReverted, notYetUndone, type Point } from "./revert-point.ts"
import * as SessionRunState from "./run-state.ts"
import { MessageID, PartID, type SessionBusyError, SessionID } from "./schema.ts"
import * as Session from "./session.ts"
import { whileIdle } from "./session-lock.ts"
import { withSubagents } from "./subagent-parts.ts"
import * as SessionSummary from "./summary.ts"
import { hasUnrecordedCommand, writtenFiles } from "./written-files.ts"

export const RevertInput = Schema.Struct({ sessionID: SessionID, messageID: MessageID, partID: optional(PartID) })
export type RevertInput = typeof RevertInput.Type

/** These give the session as it is afterwards, or fail and leave files and messages alone. A missing session is a defect. */
export interface Interface {
  /** Takes back the turn that a message belongs to, or an answer from one of its parts on. */
  readonly revert: (input: RevertInput) => Effect.Effect<Session.Info, SessionBusyError | Snapshot.RevertError>
  /** Brings the files and the messages back. */
  readonly unrevert: (input: {
    readonly sessionID: SessionID
  }) => Effect.Effect<Session.Info, SessionBusyError | Snapshot.RevertError>
  /**
   * Makes a revert final, as new work begins. The caller holds the session's lock and has read the record under it, or
   * else the messages of another prompt may go too.
   */
  readonly cleanup: (session: Session.Info) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionRevert") {}

const toPatches = (plan: RevertPlan.Plan): ReadonlyArray<Snapshot.Patch> =>
  Map.groupBy(plan, ([, hash]) => hash)
    .entries()
    .map(([hash, files]) => ({ hash, files: files.map(([file]) => file) }))
    .toArray()

/**
 * What leads from the revert that stands to the wanted one. One that goes back to where the revert stood before finds the
 * files as they were then.
 */
const planMove = (standing: Session.Info["revert"], wanted: RevertPlan.Plan, point?: Point): RevertPlan.Plan => {
  if (!standing) return wanted
  const { previous, patches = [], snapshot } = standing
  const from = new Map(patches.flatMap(({ hash, files }) => files.map((file) => [file, hash] as const)))
  const plan = RevertPlan.moving(from, wanted, snapshot)
  const isReturn = point && previous?.messageID === point.messageID && previous.partID === point.partID
  const known = isReturn && previous.snapshot
  return known ? new Map([...plan.keys()].map((file) => [file, known])) : plan
}

const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const fs = yield* FSUtil.Service
  const runs = yield* SessionRunState.Service
  const sessions = yield* Session.Service
  const snapshots = yield* Snapshot.Service
  const storage = yield* Storage.Service
  const summaries = yield* SessionSummary.Service
  const services = Context.make(Database.Service, yield* Database.Service).pipe(
    Context.add(Session.Service, sessions),
    Context.add(Snapshot.Service, snapshots),
  )

  const get = (sessionID: SessionID) => Effect.orDie(sessions.get(sessionID))
  const messagesOf = (sessionID: SessionID) => Effect.orDie(sessions.messages({ sessionID }))

  /** The messages of a session at which nobody is at work. What a killed server left open is completed. */
  const historyOf = (sessionID: SessionID) =>
    sessions.messages({ sessionID }).pipe(
      Effect.catchTag("NotFoundError", () => Effect.succeed([])),
      Effect.flatMap((messages) => Effect.provideContext(Abandoned.settle(messages), services)),
    )

  /** Changes files and then the session's record, or neither. */
  const changeFiles = Effect.fnUntraced(function* <A>(
    plan: RevertPlan.Plan,
    record: (reverted: Snapshot.Reverted) => Effect.Effect<A>,
  ) {
    const reverted = yield* snapshots.revert(toPatches(plan))
    const { snapshot: hash } = reverted
    const putBack = Effect.catch(hash ? snapshots.revert([{ hash, files: [...plan.keys()] }]) : Effect.void, (error) =>
      Effect.logError("failed to put files back after a failed revert", { error }),
    )
    return yield* Effect.onError(record(reverted), () => putBack)
  })

  /** The files of undone parts that are still as the agent left them, or may be: `lost` ones, and those of no snapshot. */
  const findUnrestored = Effect.fnUntraced(function* (
    undone: ReadonlyArray<V1.Part>,
    all: ReadonlyArray<V1.Part>,
    lost: ReadonlyArray<string>,
  ) {
    const patches = undone.filter((part) => part.type === "patch")
    const kept = patches.flatMap((patch) => patch.kept ?? [])
    const recorded = new Set([...patches.flatMap((patch) => patch.files), ...kept])
    // A tool may have reached the file through a link.
    const real = yield* Effect.promise(() =>
      Promise.all(writtenFiles(undone, all).map(async (each) => ({ ...each, file: await realOrGiven(each.file) }))),
    )
    const others = yield* Effect.filter(
      real.filter(({ file }) => !recorded.has(file)),
      // Of a new file that is gone again, nothing is left.
      ({ file, isNew }) => (isNew ? fs.existsSafe(file) : Effect.succeed(true)),
    )
    const left = yield* Effect.forEach(
      Map.groupBy(others, ({ hash }) => hash),
      ([hash, group]) => snapshots.lacking({ hash, files: group.map(({ file }) => file) }),
    )
    return [...new Set([...lost.filter((file) => recorded.has(file)), ...kept, ...left.flat()])]
  })

  const revert = Effect.fnUntraced(function* ({ sessionID, ...target }: RevertInput) {
    const session = yield* get(sessionID)
    const standing = session.revert
    const reverted = findReverted(yield* historyOf(sessionID), target)
    if (!reverted) return session
    const { point, messages } = reverted
    const read = (id: SessionID) => Effect.andThen(runs.assertNotBusy(id), historyOf(id))
    const parts = yield* withSubagents(reverted.parts, read, [sessionID])
    const plan = RevertPlan.undoing(
      parts.flatMap((part) => (part.type === "patch" ? [{ ...part, snapshot: part.hash }] : [])),
    )

    const changes = yield* summaries.computeDiff(reverted)
    const sum = (count: "additions" | "deletions") => changes.reduce((total, change) => total + change[count], 0)
    yield* changeFiles(planMove(standing, plan, point), (result) =>
      Effect.gen(function* () {
        const snapshot = standing?.snapshot ?? result.snapshot
        const state = snapshot && { snapshot, diff: yield* snapshots.diff(snapshot) }
        const all = [...messages.flatMap((message) => message.parts), ...parts]
        const undone = notYetUndone(parts, standing)
        const files = yield* findUnrestored(undone, all, result.unrestored)
        const isUnknown = hasUnrecordedCommand(undone) && (yield* snapshots.isEnabled())
        const unrestored = isUnknown ? [...files, session.directory] : files
        yield* sessions.setRevert({
          sessionID,
          revert: {
            ...{ ...point, ...state, patches: toPatches(plan) },
            ...(unrestored.length > 0 && { unrestored }),
            ...(standing && {
              previous: { messageID: standing.messageID, partID: standing.partID, snapshot: result.snapshot },
            }),
          },
          summary: { additions: sum("additions"), deletions: sum("deletions"), files: changes.length },
        })
      }),
    )
    yield* Effect.ignore(storage.write(["session_diff", sessionID], changes))
    yield* events.publish(Session.Event.Diff, { sessionID, diff: changes })
    return yield* get(sessionID)
  })

  const unrevert = Effect.fnUntraced(function* (sessionID: SessionID) {
    const session = yield* get(sessionID)
    if (!session.revert) return session
    const clear = Effect.andThen(sessions.clearRevert(sessionID), get(sessionID))
    return yield* changeFiles(planMove(session.revert, new Map()), () => clear)
  })

  return Service.of({
    revert: Effect.fn("SessionRevert.revert")((input) => whileIdle(runs, input.sessionID)(revert(input))),
    unrevert: Effect.fn("SessionRevert.unrevert")(function* ({ sessionID }) {
      yield* Effect.logInfo("unreverting", { sessionID })
      return yield* whileIdle(runs, sessionID)(unrevert(sessionID))
    }),
    cleanup: Effect.fn("SessionRevert.cleanup")(function* ({ id: sessionID, revert }) {
      if (!revert) return
      const { messages, parts } = findRemoved(yield* messagesOf(sessionID), revert)
      for (const { id } of messages) yield* sessions.removeMessage({ sessionID, messageID: id })
      for (const { id, messageID } of parts) yield* sessions.removePart({ sessionID, messageID, partID: id })
      yield* sessions.clearRevert(sessionID)
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    EventV2Bridge.node,
    FSUtil.node,
    Session.node,
    SessionRunState.node,
    SessionSummary.node,
    Snapshot.node,
    Storage.node,
  ],
})
