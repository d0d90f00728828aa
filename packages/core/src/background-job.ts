// Named pieces of work that outlive whoever started them. A job can be waited for, given more work, sent from the
// foreground to the background, and cancelled. Each project instance has a registry of its own.
import { Cause, Clock, Deferred, Effect, Exit, Option, Scope } from "effect"
import * as Identifier from "./id/id.ts"
import { errorMessage } from "./util/error-format.ts"

/** A job as it was when it was asked for. Times are epoch milliseconds. */
export interface Info {
  readonly id: string
  readonly type: string
  readonly title?: string | undefined
  readonly status: "running" | "completed" | "error" | "cancelled"
  readonly started_at: number
  readonly completed_at?: number
  /** What the last successful run gave, once the job has ended. */
  readonly output?: string
  /** What ended it. */
  readonly failure?: unknown
  /** The same in words. */
  readonly error?: string
  /** `background` is true from the moment at which the job is in the background. */
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
}

export type Run = Effect.Effect<string, unknown>

export interface StartInput {
  readonly id?: string | undefined
  readonly type: string
  readonly title?: string | undefined
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
  readonly run: Run
  /** Runs once, if the job is sent to the background while it runs. */
  readonly onPromote?: Effect.Effect<unknown, unknown> | undefined
}

export interface Interface {
  /** A job of the same id that still runs is given instead, and the new run is dropped. */
  readonly start: (input: StartInput) => Effect.Effect<Info>
  /** Adds a run that starts when those before it have succeeded. False when the job isn't running. */
  readonly extend: (input: { readonly id: string; readonly run: Run }) => Effect.Effect<boolean>
  /** Waits for the job's end, for at most `timeout` milliseconds. */
  readonly wait: (input: {
    readonly id: string
    readonly timeout?: number | undefined
  }) => Effect.Effect<{ readonly info?: Info; readonly timedOut: boolean }>
  /** Waits until the job is in the background, for ever if need be: race it with `wait`. */
  readonly waitForPromotion: (id: string) => Effect.Effect<Info>
  /** Gives nothing when the job isn't running. */
  readonly promote: (id: string) => Effect.Effect<Info | undefined>
  /** Comes back when the work has stopped. */
  readonly cancel: (id: string) => Effect.Effect<Info | undefined>
  /** All jobs, ended ones too, by the time of their start. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  readonly get: (id: string) => Effect.Effect<Info | undefined>
}

interface Job {
  info: Info
  output?: string
  onPromote: StartInput["onPromote"]
  /** What is still to run after the current run. */
  readonly queue: Array<Run>
  readonly ended: Deferred.Deferred<Info>
  readonly promoted: Deferred.Deferred<Info>
  readonly scope: Scope.Closeable
}

type Running = Job & { readonly info: { readonly status: "running" } }
const isRunning = (job: Job | undefined): job is Running => job?.info.status === "running"
const isInBackground = ({ info }: Job) => info.metadata?.background === true

/** Changes nothing when the job has ended before. */
const end = (job: Job, outcome: Pick<Info, "status" | "output" | "failure" | "error">, now: number) => {
  if (job.info.status !== "running") return
  job.info = { ...job.info, ...outcome, completed_at: now }
  job.onPromote = undefined
  Deferred.doneUnsafe(job.ended, Exit.succeed(job.info))
}

const outcomeOf = (
  exit: Exit.Exit<string, unknown>,
  { output }: Job,
): Pick<Info, "status" | "output" | "failure" | "error"> => {
  const result = output === undefined ? {} : { output }
  if (Exit.isSuccess(exit)) return { status: "completed", ...result }
  if (Cause.hasInterruptsOnly(exit.cause)) return { status: "cancelled", ...result }
  const failure = Cause.squash(exit.cause)
  return { status: "error", ...result, failure, error: errorMessage(failure) }
}

/** Takes in how a run ended, and gives the next one. Without a next one the job has ended. */
const settle = Effect.fn("BackgroundJob.settle")(function* (job: Job, exit: Exit.Exit<string, unknown>) {
  const now = yield* Clock.currentTimeMillis
  if (Exit.isSuccess(exit)) {
    job.output = exit.value
    const next = isRunning(job) && job.queue.shift()
    if (next) return next
  }
  end(job, outcomeOf(exit, job), now)
  return undefined
})

/** Only the runs themselves can be interrupted, so that every job comes to its end. */
const work = Effect.fn("BackgroundJob.fork")(function* (job: Job, first: Run) {
  let run: Run | undefined = first
  while (run) run = yield* settle(job, yield* Effect.exit(Effect.interruptible(run)))
  yield* Scope.close(job.scope, Exit.void)
})

/** When the scope closes, all jobs are interrupted. */
export const make = Effect.gen(function* () {
  const scope = yield* Effect.scope
  const jobs = new Map<string, Job>()

  return {
    start: Effect.fn("BackgroundJob.start")(function* ({ id = Identifier.ascending("job"), run, onPromote, ...input }) {
      const started_at = yield* Clock.currentTimeMillis
      const known = jobs.get(id)
      if (isRunning(known)) return known.info
      const metadata = input.metadata && { ...input.metadata }
      const job: Job = {
        info: { id, ...input, metadata, status: "running", started_at },
        onPromote,
        queue: [],
        ended: Deferred.makeUnsafe(),
        promoted: Deferred.makeUnsafe(),
        scope: Scope.forkUnsafe(scope),
      }
      jobs.set(id, job)
      yield* Effect.forkIn(work(job, run), job.scope, { uninterruptible: true })
      return job.info
    }, Effect.uninterruptible),

    extend: Effect.fn("BackgroundJob.extend")(function* ({ id, run }) {
      const services = yield* Effect.context<never>()
      const job = jobs.get(id)
      if (!isRunning(job)) return false
      job.queue.push(Effect.provideContext(run, services))
      return true
    }),

    wait: Effect.fn("BackgroundJob.wait")(function* ({ id, timeout }) {
      const job = jobs.get(id)
      if (!job) return { timedOut: false }
      const ended = Deferred.await(job.ended)
      if (!isRunning(job) || timeout === undefined) return { info: yield* ended, timedOut: false }
      const info = timeout > 0 ? yield* Effect.timeoutOption(ended, timeout) : Option.none()
      return Option.isSome(info) ? { info: info.value, timedOut: false } : { info: job.info, timedOut: true }
    }),

    waitForPromotion: Effect.fn("BackgroundJob.waitForPromotion")(function* (id) {
      const job = jobs.get(id)
      if (!isRunning(job)) return yield* Effect.never
      return isInBackground(job) ? job.info : yield* Deferred.await(job.promoted)
    }),

    promote: Effect.fn("BackgroundJob.promote")(function* (id) {
      const job = jobs.get(id)
      if (!isRunning(job)) return undefined
      if (isInBackground(job)) return job.info
      const { info, onPromote = Effect.void } = job
      const promoted = { ...info, metadata: { ...info.metadata, background: true } }
      job.info = promoted
      job.onPromote = undefined
      Deferred.doneUnsafe(job.promoted, Exit.succeed(promoted))
      yield* Effect.ignoreCause(onPromote, { log: "Warn", message: "failed to tell of a job's promotion" })
      return promoted
    }, Effect.uninterruptible),

    cancel: Effect.fn("BackgroundJob.cancel")(function* (id) {
      const now = yield* Clock.currentTimeMillis
      const job = jobs.get(id)
      if (!isRunning(job)) return job?.info
      end(job, { status: "cancelled" }, now)
      const { info } = job
      yield* Scope.close(job.scope, Exit.void)
      return info
    }),

    list: Effect.fn("BackgroundJob.list")(() =>
      Effect.sync(() => [...jobs.values()].map(({ info }) => info).sort((a, b) => a.started_at - b.started_at)),
    ),
    get: Effect.fn("BackgroundJob.get")((id) => Effect.sync(() => jobs.get(id)?.info)),
  } satisfies Interface as Interface
})
