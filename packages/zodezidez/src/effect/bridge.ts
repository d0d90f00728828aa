// The way from tasks into callbacks and promises, and back: work that a library starts on its own goes on with the
// services, the instance and the workspace of the place where the bridge was made.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { type Context, Effect, Fiber } from "effect"
import { WorkspaceRef } from "./instance-ref.ts"
import { attachWith, currentReferences, type References } from "./run-service.ts"
import { WorkspaceContext } from "./workspace-context.ts"

export interface Bridge<R = never> {
  readonly promise: <A, E>(effect: Effect.Effect<A, E, R>) => Promise<A>
  /** Starts the task in the background. */
  readonly fork: <A, E>(effect: Effect.Effect<A, E, R>) => Fiber.Fiber<A, E>
  /** Runs the task on its own: interrupting the one who waits leaves it running. */
  readonly run: <A, E>(effect: Effect.Effect<A, E, R>) => Effect.Effect<A, E>
  readonly bind: <Args extends Array<unknown>, A>(fn: (...args: Args) => A) => (...args: Args) => A
}

const restoreWorkspace = <A>(workspace: WorkspaceID | undefined, run: () => A) =>
  workspace ? WorkspaceContext.restore(workspace, run) : run()

/** The task's own workspace goes before the one that the calling code is bound to. */
export const captureSync = (): References => {
  const { instance, workspace } = currentReferences()
  return { instance, workspace: workspace ?? WorkspaceContext.workspaceID }
}

export const make = <R = never>(): Effect.Effect<Bridge<R>, never, R> =>
  Effect.contextWith((services: Context.Context<R>) => {
    const references = captureSync()
    const restore = <A>(run: () => A) => restoreWorkspace(references.workspace, run)
    const wrap = <A, E>(effect: Effect.Effect<A, E, R>) => attachWith(effect, references)

    const fork: Bridge<R>["fork"] = (effect) => restore(() => Effect.runForkWith(services)(wrap(effect)))
    return Effect.succeed<Bridge<R>>({
      promise: (effect) => restore(() => Effect.runPromiseWith(services)(wrap(effect))),
      fork,
      run: (effect) => Effect.suspend(() => Fiber.join(fork(effect))),
      bind:
        (fn) =>
        (...args) =>
          restore(() => Effect.runSyncWith(services)(wrap(Effect.sync(() => fn(...args))))),
    })
  })

/** A function that runs with the instance and workspace of the moment at which it was bound. */
export const bind = <Args extends Array<unknown>, A>(fn: (...args: Args) => A) => {
  const references = captureSync()
  return (...args: Args): A =>
    restoreWorkspace(references.workspace, () =>
      Effect.runSync(
        attachWith(
          Effect.sync(() => fn(...args)),
          references,
        ),
      ),
    )
}

/** Calls ordinary asynchronous code, which finds the task's workspace around it. A rejection is a defect. */
export const fromPromise = <A>(run: () => A | PromiseLike<A>): Effect.Effect<A> =>
  Effect.flatMap(WorkspaceRef, (workspace) =>
    Effect.promise(() => new Promise<A>((resolve) => resolve(restoreWorkspace(workspace, run)))),
  )
