// Takes a session back to an earlier point, together with the files that the agent has changed since. The user can undo
// that until work goes on; then the messages that were taken back are removed.
import { relative } from "node:path"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as BegunRevert from "@zodezidez/core/snapshot/begun-revert"
import * as ReplaceTexts from "@zodezidez/core/snapshot/replace-texts"
import * as RevertPlan from "@zodezidez/core/snapshot/revert-plan"
import { optional } from "@zodezidez/schema/base"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Context, Effect, Layer, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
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
import * as Unrestored from "./unrestored-files.ts"
import { hasUnrecordedCommand, writtenFiles } from "./written-files.ts"

export const RevertInput = Schema.Struct({
  sessionID: SessionID,
  messageID: MessageID,
  partID: optional(PartID),
  /**
   * Whether to undo by the records of the tools what they have written to files of which there is no snapshot. Such files can't
   * be brought again.
   */
  records: optional(Schema.Boolean),
})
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

/** Notes which texts are about to change too. */
type Begin = (texts: BegunRevert.Changes<string>["texts"]) => Effect.Effect<void, Error>

const toPatches = (plan: RevertPlan.Plan): ReadonlyArray<Snapshot.Patch> =>
  Map.groupBy(plan, ([, hash]) => hash)
    .entries()
    .map(([hash, files]) => ({ hash, files: files.map(([file]) => file) }))
    .toArray()

/**
 * What leads from the revert that stands to the wanted one. One that goes back to where the revert stood before finds the
 * files as they were then.
 */
const planMove = (
  standing: Session.Info["revert"],
  from: RevertPlan.Plan,
  wanted: RevertPlan.Plan,
  point?: Point,
): RevertPlan.Plan => {
  const { previous, snapshot } = standing ?? {}
  const plan = RevertPlan.moving(from, wanted, snapshot)
  const isReturn = point && previous?.messageID === point.messageID && previous.partID === point.partID
  const known = isReturn && previous.snapshot
  return known ? new Map([...plan.keys()].map((file) => [file, known])) : plan
}

const refuse = (files: ReadonlyArray<string>) => (error: { readonly message: string }) =>
  error instanceof Snapshot.RevertError ? error : new Snapshot.RevertError({ message: error.message, files })

const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const runs = yield* SessionRunState.Service
  const sessions = yield* Session.Service
  const snapshots = yield* Snapshot.Service
  const storage = yield* Storage.Service
  const summaries = yield* SessionSummary.Service
  const services = Context.make(Database.Service, yield* Database.Service).pipe(
    Context.add(FSUtil.Service, yield* FSUtil.Service),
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

  /** What lies behind a point, with all that subagents have done for it. */
  const find = Effect.fnUntraced(function* (sessionID: SessionID, target: Point) {
    const reverted = findReverted(yield* historyOf(sessionID), target)
    const read = (id: SessionID) => Effect.andThen(runs.assertNotBusy(id), historyOf(id))
    return reverted && { ...reverted, parts: yield* withSubagents(reverted.parts, read, [sessionID]) }
  })

  const planOf = (parts: ReadonlyArray<V1.Part>) =>
    RevertPlan.undoing(
      parts.flatMap((part) => (part.type === "patch" ? [{ ...part, snapshot: part.hash }] : [])),
      snapshots.same,
    )

  /** The files that a revert has taken back. A record from before an update doesn't name them. */
  const takenBack = Effect.fnUntraced(function* ({ id, revert: standing }: Session.Info) {
    if (!standing) return new Map()
    const { patches } = standing
    if (!patches) return yield* planOf((yield* find(id, standing))?.parts ?? [])
    return new Map(patches.flatMap(({ hash, files }) => files.map((file) => [file, hash] as const)))
  })

  /** Takes back what was cut short, as by a killed server, before the session's record told of it. */
  const undoBegun = Effect.fnUntraced(
    function* ({ id, revert }: Session.Info) {
      const { worktree } = yield* InstanceState.context
      return yield* BegunRevert.takeBack(id, revert, {
        root: worktree,
        track: snapshots.track(),
        same: snapshots.same,
        restore: (plan) => snapshots.revert(toPatches(plan)),
      })
    },
    Effect.mapError(refuse([])),
  )

  /** Changes files and then the session's record, or neither. */
  const changeFiles = Effect.fnUntraced(function* <A>(
    session: Session.Info,
    plan: RevertPlan.Plan,
    record: (reverted: Snapshot.Reverted, begin: Begin) => Effect.Effect<A, Snapshot.RevertError>,
  ) {
    const { id, revert } = session
    const begin = (changes: Omit<BegunRevert.Changes<string>, "plan">) =>
      BegunRevert.begin(id, revert, { ...changes, plan })
    const reverted = yield* Effect.tapError(
      snapshots.revert(toPatches(plan), (snapshot) => begin({ snapshot })),
      () => BegunRevert.end(id),
    )
    const putBack = Effect.catch(undoBegun(session), (error) =>
      Effect.logError("failed to put files back after a failed revert", { error }),
    )
    const result = yield* Effect.onError(
      record(reverted, (texts) => begin({ snapshot: reverted.snapshot, texts })),
      () => putBack,
    )
    yield* BegunRevert.end(id)
    return result
  })

  /**
   * The files on which something is left of what the agent did in some of the parts. With `records`, what no snapshot could
   * bring back is undone by the records of the tools.
   */
  const finish = Effect.fnUntraced(function* (
    undone: ReadonlyArray<V1.Part>,
    all: ReadonlyArray<V1.Part>,
    reverted: Snapshot.Reverted,
    begin: Begin | undefined,
  ) {
    const written = yield* Effect.promise(() => writtenFiles(undone, all))
    const files = yield* Effect.provideContext(Unrestored.find(undone, written, reverted, snapshots), services)
    if (!begin || files.length === 0) return files
    const directory = yield* InstanceState.directory
    const { root, replacements, left } = yield* Effect.promise(() => Unrestored.planUndo(directory, files, written))
    if (replacements.length > 0) {
      const names = replacements.map(({ file }) => relative(root, file))
      const replace = Effect.tryPromise({
        try: () => ReplaceTexts.replace(root, replacements),
        catch: (cause) => cause as Error,
      })
      const failed = yield* Effect.mapError(Effect.andThen(begin({ root, replacements }), replace), refuse(names))
      if (failed.length > 0) {
        const names = failed.map((file) => relative(root, file))
        return yield* new Snapshot.RevertError({
          message: `Failed to restore ${names.slice(0, 10).join(", ")}`,
          files: names,
        })
      }
    }
    return left
  })

  const revert = Effect.fnUntraced(function* ({ sessionID, records, ...target }: RevertInput) {
    const session = yield* get(sessionID)
    yield* undoBegun(session)
    const reverted = yield* find(sessionID, target)
    if (!reverted) return session
    const { point, messages, parts } = reverted
    const standing = session.revert
    const plan = yield* planOf(parts)

    const changes = yield* summaries.computeDiff(reverted)
    const sum = (count: "additions" | "deletions") => changes.reduce((total, change) => total + change[count], 0)
    const move = planMove(standing, yield* takenBack(session), plan, point)
    yield* changeFiles(session, move, (result, begin) =>
      Effect.gen(function* () {
        const all = [...messages.flatMap((message) => message.parts), ...parts]
        const undone = notYetUndone(parts, standing)
        const files = yield* finish(undone, all, result, records ? begin : undefined)
        const isUnknown = hasUnrecordedCommand(undone) && (yield* snapshots.isEnabled())
        const unrestored = isUnknown ? [...files, session.directory] : files
        const snapshot = standing?.snapshot ?? result.snapshot
        const state = snapshot && { snapshot, diff: yield* snapshots.diff(snapshot) }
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
    yield* undoBegun(session)
    if (!session.revert) return session
    const clear = Effect.andThen(sessions.clearRevert(sessionID), get(sessionID))
    return yield* changeFiles(session, planMove(session.revert, yield* takenBack(session), new Map()), () => clear)
  })

  return Service.of({
    revert: Effect.fn("SessionRevert.revert")((input) => whileIdle(runs, input.sessionID)(revert(input))),
    unrevert: Effect.fn("SessionRevert.unrevert")(function* ({ sessionID }) {
      yield* Effect.logInfo("unreverting", { sessionID })
      return yield* whileIdle(runs, sessionID)(unrevert(sessionID))
    }),
    cleanup: Effect.fn("SessionRevert.cleanup")(function* (session) {
      const { id: sessionID, revert } = session
      yield* Effect.catch(undoBegun(session), (error) =>
        // The new work may build on what is there.
        Effect.andThen(
          Effect.logError("failed to take back a revert that was cut short", { sessionID, error }),
          BegunRevert.end(sessionID),
        ),
      )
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
