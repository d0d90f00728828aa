// What is in flight in the sessions of a project instance: one loop or one user's command for each. It sets the status
// to idle when that ends, and stops everything that was started for a session when the session is cancelled.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import type { SessionID } from "@zodezidez/schema/session-id"
import type { WithParts } from "@zodezidez/schema/v1/session"
import { Context, Effect, type Latch, Layer, Scope } from "effect"
import * as BackgroundJob from "../background/job.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as Runner from "./runner.ts"
import { SessionBusyError } from "./schema.ts"
import * as SessionStatus from "./status.ts"

/** `onInterrupt` answers callers whose work was cancelled. */
export interface Interface {
  /** Starts the session's loop, or joins the one that runs or is queued. It belongs to the instance, not to the caller. */
  readonly ensureRunning: (
    sessionID: SessionID,
    onInterrupt: Effect.Effect<WithParts>,
    loop: Runner.Loop<WithParts, never>,
  ) => Effect.Effect<WithParts>
  /** Runs a user's command, which ends with its caller. It isn't cancelled before `ready` is open. */
  readonly startShell: (
    sessionID: SessionID,
    onInterrupt: Effect.Effect<WithParts>,
    work: Effect.Effect<WithParts>,
    ready?: Latch.Latch,
  ) => Effect.Effect<WithParts, SessionBusyError>
  /**
   * Stops the session's subagents and its own work, and comes back when they have stopped. `run` names what is to end: it
   * may still be on its way.
   */
  readonly cancel: (sessionID: SessionID, run?: string) => Effect.Effect<void>
  /**
   * Taken when work is asked for, which may begin much later. What it gives answers whether the session has been cancelled
   * since, or the run of that name before it came.
   */
  readonly watchStops: (sessionID: SessionID, run?: string) => Effect.Effect<Effect.Effect<boolean>>
  readonly assertNotBusy: (sessionID: SessionID) => Effect.Effect<void, SessionBusyError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionRunState") {}

/** The running jobs that work for a session: the one that runs it, those that it started, and theirs in turn. */
export const jobsOf = (
  sessionID: string,
  jobs: ReadonlyArray<BackgroundJob.Info>,
): ReadonlyArray<BackgroundJob.Info> => {
  const sessions = new Set<unknown>([sessionID])
  const found = new Set<BackgroundJob.Info>()
  const belongs = ({ id, metadata }: BackgroundJob.Info) =>
    [id, metadata?.sessionId, metadata?.parentSessionId].some((session) => sessions.has(session))
  let open = jobs.filter(({ status }) => status === "running")
  for (let next = open.filter(belongs); next.length > 0; next = open.filter(belongs)) {
    for (const job of next) {
      found.add(job)
      sessions.add(job.id)
      if (typeof job.metadata?.sessionId === "string") sessions.add(job.metadata.sessionId)
    }
    open = open.filter((job) => !found.has(job))
  }
  return [...found]
}

const make = Effect.gen(function* () {
  const jobs = yield* BackgroundJob.Service
  const status = yield* SessionStatus.Service

  const state = yield* InstanceState.make(
    Effect.fnUntraced(function* (instance) {
      const tasks = yield* Scope.fork(yield* Effect.scope)
      const runners = new Map<SessionID, Runner.Runner<WithParts, never>>()
      yield* Effect.addFinalizer(() =>
        Effect.forEach([...runners.values()], ({ cancel }) => cancel, { concurrency: "unbounded" }).pipe(
          Effect.provideService(InstanceRef, instance),
        ),
      )
      /** The latest stop of each session, with the last name that was given for one. */
      const stops = new Map<SessionID, { readonly run: string | undefined }>()
      return { tasks, runners, stops }
    }),
  )

  /** A runner stays for the instance's life: its callers may still be on their way to it when it becomes idle. */
  const runner = Effect.fn("SessionRunState.runner")(function* (sessionID: SessionID) {
    const { tasks, runners } = yield* InstanceState.get(state)
    const known = runners.get(sessionID)
    if (known) return known
    const created = Runner.make<WithParts>(tasks, {
      onIdle: status.set(sessionID, { type: "idle" }),
      onBusy: status.set(sessionID, { type: "busy" }),
    })
    runners.set(sessionID, created)
    return created
  })
  const existing = (sessionID: SessionID) => InstanceState.use(state, ({ runners }) => runners.get(sessionID))

  const cancelBackgroundJobs = Effect.fn("SessionRunState.cancelBackgroundJobs")(function* (sessionID: SessionID) {
    const running = jobsOf(sessionID, yield* jobs.list())
    yield* Effect.forEach(running, ({ id }) => jobs.cancel(id), { concurrency: "unbounded", discard: true })
  })

  return Service.of({
    ensureRunning: Effect.fn("SessionRunState.ensureRunning")(function* (sessionID, onInterrupt, loop) {
      return yield* (yield* runner(sessionID)).ensureRunning(loop, onInterrupt)
    }),

    startShell: Effect.fn("SessionRunState.startShell")(
      function* (sessionID, onInterrupt, work, ready) {
        return yield* (yield* runner(sessionID)).startShell(work, { onInterrupt, ready })
      },
      (shell, sessionID) => Effect.mapError(shell, () => new SessionBusyError({ sessionID })),
    ),

    watchStops: Effect.fn("SessionRunState.watchStops")(function* (sessionID, run) {
      const { stops } = yield* InstanceState.get(state)
      const before = stops.get(sessionID)
      return Effect.sync(() => {
        const stop = stops.get(sessionID)
        return stop !== before || (run !== undefined && run === stop?.run)
      })
    }),

    cancel: Effect.fn("SessionRunState.cancel")(function* (sessionID, run) {
      const { stops } = yield* InstanceState.get(state)
      stops.set(sessionID, { run: run ?? stops.get(sessionID)?.run })
      const current = yield* existing(sessionID)
      // A run that is still on its way announces its end itself: whoever waits for that must not go on before.
      const announceIdle = run === undefined ? status.set(sessionID, { type: "idle" }) : Effect.void
      const stop = current?.busy ? current.cancel : announceIdle
      // At once: a loop that hears of the end of its subagents would go on with it.
      yield* Effect.all([stop, cancelBackgroundJobs(sessionID)], { concurrency: "unbounded", discard: true })
    }, Effect.uninterruptible),

    assertNotBusy: Effect.fn("SessionRunState.assertNotBusy")(function* (sessionID) {
      if ((yield* existing(sessionID))?.busy) return yield* new SessionBusyError({ sessionID })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [BackgroundJob.node, SessionStatus.node] })
export const use = serviceUse(Service)
