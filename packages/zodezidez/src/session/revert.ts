// Takes a session back to an earlier point, together with the files that the agent has changed since. The user can undo
// that until work goes on; then the messages that were taken back are removed.
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { realTarget } from "@zodezidez/core/util/real-path"
import { optional } from "@zodezidez/schema/base"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Context, Effect, Layer, Schema } from "effect"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Snapshot from "../snapshot/index.ts"
import * as Storage from "../storage/storage.ts"
import * as Abandoned from "./abandoned.ts"
import { findRemoved, findReverted, type Reverted } from "./revert-point.ts"
import * as SessionRunState from "./run-state.ts"
import { MessageID, PartID, type SessionBusyError, SessionID } from "./schema.ts"
import * as Session from "./session.ts"
import { whileIdle } from "./session-lock.ts"
import * as SessionSummary from "./summary.ts"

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

  /** What undoes a revert. Files that the user or another session has changed since are not its own. */
  const undoing = (messages: ReadonlyArray<V1.WithParts>, state: Session.Info["revert"]) => {
    const files = (state && findReverted(messages, state)?.patches.flatMap((patch) => patch.files)) ?? []
    return state?.snapshot && files.length > 0 ? [{ hash: state.snapshot, files }] : []
  }

  /** Changes files and then the session's record, or neither. */
  const changeFiles = Effect.fnUntraced(function* <A>(
    patches: ReadonlyArray<Snapshot.Patch>,
    record: (reverted: Snapshot.Reverted) => Effect.Effect<A>,
  ) {
    const reverted = yield* snapshots.revert(patches)
    const { snapshot: hash } = reverted
    const files = patches.flatMap((patch) => patch.files)
    const putBack = Effect.catch(hash ? snapshots.revert([{ hash, files }]) : Effect.void, (error) =>
      Effect.logError("failed to put files back after a failed revert", { error }),
    )
    return yield* Effect.onError(record(reverted), () => putBack)
  })

  /** The written files that are still as the agent left them: `lost` ones, and those that snapshots leave out. */
  const findUnrestored = Effect.fnUntraced(function* ({ patches, written }: Reverted, lost: ReadonlyArray<string>) {
    const recorded = new Set(patches.flatMap((patch) => patch.files))
    // A tool may have reached the file through a link.
    const real = yield* Effect.promise(() =>
      Promise.all(written.map(async (each) => ({ ...each, file: await realTarget(each.file).catch(() => each.file) }))),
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
    return [...new Set([...lost, ...left.flat()])]
  })

  const revert = Effect.fnUntraced(function* ({ sessionID, ...target }: RevertInput) {
    const session = yield* get(sessionID)
    // A step that a killed server left unfinished gets its patch here.
    const messages = yield* Effect.provideContext(Abandoned.settle(yield* messagesOf(sessionID)), services)
    const reverted = findReverted(messages, target)
    if (!reverted) return session

    const changes = yield* summaries.computeDiff(reverted)
    const sum = (count: "additions" | "deletions") => changes.reduce((total, change) => total + change[count], 0)
    // A file that only the earlier revert has changed gets its content back.
    yield* changeFiles([...reverted.patches, ...undoing(messages, session.revert)], (result) =>
      Effect.gen(function* () {
        const snapshot = session.revert?.snapshot ?? result.snapshot
        const state = snapshot && { snapshot, diff: yield* snapshots.diff(snapshot) }
        const unrestored = yield* findUnrestored(reverted, result.unrestored)
        yield* sessions.setRevert({
          sessionID,
          revert: { ...reverted.point, ...state, ...(unrestored.length > 0 && { unrestored }) },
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
    return yield* changeFiles(undoing(yield* messagesOf(sessionID), session.revert), () => clear)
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
