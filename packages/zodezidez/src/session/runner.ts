// Sees to it that a session does one thing at a time: its agent loop, which any number of callers can wait for, or a
// command of the user. A loop that is asked for during a command starts when the command has ended.
import { Cause, Deferred, Effect, Exit, Fiber, type Latch, Schema, Scope } from "effect"

/** What a caller waited for was cancelled. */
export class RunnerCancelled extends Schema.TaggedError<RunnerCancelled>()("RunnerCancelled", {}) {}

/** A command can't start while anything else is in flight. */
export class RunnerBusy extends Schema.TaggedError<RunnerBusy>()("RunnerBusy", {}) {}

/**
 * The loop runs `reading` each time before it reads what there is to do. When somebody has joined since, it runs once
 * more before they are answered.
 */
export type Loop<A, E> = (reading: Effect.Effect<void>) => Effect.Effect<A, E>

interface Run<A, E> {
  readonly work: Effect.Effect<A, E>
  readonly outcome: Deferred.Deferred<A, E | RunnerCancelled>
  /** Holds the task: closing it ends the run. */
  readonly scope: Scope.Closeable
  joined: boolean
}

interface Shell {
  readonly scope: Scope.Closeable
  readonly ready: Latch.Latch | undefined
  cancelled: boolean
}

export type State<A, E> =
  | { readonly type: "Idle" }
  | { readonly type: "Running"; readonly run: Run<A, E> }
  | { readonly type: "Shell"; readonly shell: Shell }
  | { readonly type: "ShellThenRun"; readonly shell: Shell; readonly run: Run<A, E> }

interface Options {
  /** Runs each time nothing is in flight any more. */
  readonly onIdle?: Effect.Effect<void>
  /** Runs before a command does. */
  readonly onBusy?: Effect.Effect<void>
}

export interface Runner<A, E> {
  readonly state: State<A, E>
  readonly busy: boolean
  /** Starts, queues or joins the loop, and gives its result; that of `onInterrupt` when it is cancelled. */
  readonly ensureRunning: (loop: Loop<A, E>, onInterrupt?: Effect.Effect<A, E>) => Effect.Effect<A, E>
  /** A command ends with its caller. It isn't cancelled before `ready` is open. */
  readonly startShell: (
    work: Effect.Effect<A, E>,
    options?: { readonly onInterrupt?: Effect.Effect<A, E>; readonly ready?: Latch.Latch | undefined },
  ) => Effect.Effect<A, E | RunnerBusy>
  /** Comes back when everything has stopped. New work may start before that. */
  readonly cancel: Effect.Effect<void>
}

const idle = { type: "Idle" } as const

/** Each change of the state happens in one go, without a step in which another task could run. */
export const make = <A, E = never>(
  owner: Scope.Scope,
  { onIdle = Effect.void, onBusy = Effect.void }: Options = {},
): Runner<A, E> => {
  let state: State<A, E> = idle

  /** New work may have started since the state became idle. */
  const announceIdle = Effect.suspend(() => (state.type === "Idle" ? onIdle : Effect.void))
  const cancelled = Effect.die(new RunnerCancelled())

  /** Always comes to its end, so that nobody waits in vain. */
  const perform = (run: Run<A, E>): Effect.Effect<void> =>
    Effect.flatMap(Effect.exit(Effect.interruptible(run.work)), (exit) => {
      const isCurrent = state.type === "Running" && state.run === run
      const wasInterrupted = Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)
      // Callers that joined get another pass also after a failure, which may not concern their prompts.
      if (isCurrent && run.joined && !wasInterrupted) {
        run.joined = false
        return perform(run)
      }
      if (isCurrent) state = idle
      return (isCurrent ? announceIdle : Effect.void).pipe(
        Effect.ensuring(Deferred.done(run.outcome, wasInterrupted ? Exit.fail(new RunnerCancelled()) : exit)),
        Effect.ensuring(Scope.close(run.scope, Exit.void)),
      )
    })
  const start = (run: Run<A, E>) => Effect.forkIn(perform(run), run.scope, { uninterruptible: true })

  const endShell = (shell: Shell) =>
    Effect.suspend((): Effect.Effect<unknown> => {
      if (state.type === "ShellThenRun" && state.shell === shell) {
        const { run } = state
        state = { type: "Running", run }
        return start(run)
      }
      if (state.type !== "Shell" || state.shell !== shell) return Effect.void
      state = idle
      return announceIdle
    })

  const stopShell = Effect.fnUntraced(function* (shell: Shell) {
    if (shell.ready) yield* shell.ready.await
    shell.cancelled = true
    yield* Scope.close(shell.scope, Exit.void)
  })

  return {
    get state() {
      return state
    },
    get busy() {
      return state.type !== "Idle"
    },

    ensureRunning: (loop, onInterrupt = cancelled) =>
      Effect.uninterruptibleMask((restore) =>
        Effect.contextWith((services) => {
          const result = ({ outcome }: Run<A, E>) =>
            Effect.catch(restore(Deferred.await(outcome)), (error) =>
              error instanceof RunnerCancelled ? restore(onInterrupt) : Effect.fail(error),
            )
          if (state.type === "Running" || state.type === "ShellThenRun") {
            state.run.joined = true
            return result(state.run)
          }
          const reading = Effect.sync(() => {
            run.joined = false
          })
          const run: Run<A, E> = {
            work: Effect.provideContext(
              Effect.suspend(() => loop(reading)),
              services,
            ),
            outcome: Deferred.makeUnsafe(),
            scope: Scope.forkUnsafe(owner),
            joined: false,
          }
          if (state.type === "Shell") {
            state = { type: "ShellThenRun", shell: state.shell, run }
            return result(run)
          }
          state = { type: "Running", run }
          return Effect.andThen(start(run), result(run))
        }),
      ),

    startShell: (work, { onInterrupt = cancelled, ready } = {}) =>
      Effect.uninterruptibleMask((restore) =>
        Effect.gen(function* () {
          if (state.type !== "Idle") return yield* new RunnerBusy()
          const shell: Shell = { scope: Scope.makeUnsafe(), ready, cancelled: false }
          state = { type: "Shell", shell }
          const task = Effect.interruptible(Effect.andThen(onBusy, work)).pipe(
            // A command that was stopped before it could open the latch must not hold up who cancels it.
            Effect.ensuring(ready ? ready.open : Effect.void),
            Effect.ensuring(endShell(shell)),
          )
          const fiber = yield* Effect.forkIn(task, shell.scope, { uninterruptible: true })
          const stop = Scope.close(shell.scope, Exit.void)
          const exit = yield* Effect.exit(Effect.onInterrupt(restore(Fiber.join(fiber)), () => stop))
          if (Exit.isSuccess(exit)) return exit.value
          const { cause } = exit
          const wasStopped = shell.cancelled && Cause.hasInterrupts(cause) && !Cause.hasDies(cause)
          return yield* wasStopped || Cause.hasInterruptsOnly(cause) ? restore(onInterrupt) : exit
        }),
      ),

    cancel: Effect.uninterruptible(
      Effect.suspend(() => {
        const stopped = state
        state = idle
        if (stopped.type === "Idle") return Effect.void
        return Effect.gen(function* () {
          if (stopped.type !== "Running") yield* stopShell(stopped.shell)
          if (stopped.type !== "Shell") {
            yield* Scope.close(stopped.run.scope, Exit.void)
            yield* Deferred.fail(stopped.run.outcome, new RunnerCancelled())
          }
          yield* announceIdle
        })
      }),
    ),
  }
}
