// Transactions on the one connection of a file: the outermost holds the connection's permit, those inside it are
// savepoints. A task carries the transaction it runs in as a context entry, which the tasks it starts inherit.

import { Context, Effect, Exit } from "effect"
import * as SqlError from "effect/sql/SqlError"
import type { SqliteConnection } from "./connection.ts"
import { Transaction } from "./open-transaction.ts"

export type Behavior = "deferred" | "immediate" | "exclusive"

/**
 * The transaction in which a task's statements belong, if any. A task that outlived a savepoint goes on in the
 * transaction around it; one that outlived the outermost transaction is outside, never in a stranger's.
 */
export const current = (connection: SqliteConnection, context: Context.Context<never>): Transaction | undefined => {
  const inherited = Context.getOrUndefined(context, connection.transaction) as Transaction | undefined
  let innermost = inherited
  // Ending a transaction ends the ones inside it too, so the whole chain counts.
  for (let level = inherited; level !== undefined; level = level.parent) {
    if (!level.open) innermost = level.parent
  }
  return innermost
}

/**
 * Runs one synchronous piece of work on the connection: at once inside the task's own transaction or while none is
 * open, otherwise as soon as the transaction that holds the connection has ended.
 */
export const onConnection = <A, E>(
  connection: SqliteConnection,
  context: Context.Context<never>,
  work: () => Exit.Exit<A, E>,
  failed: (cause: SqlError.SqlError) => E,
): Effect.Effect<A, E> => {
  const busy = connection.native.isTransaction
  if (current(connection, context) === undefined) {
    return busy ? connection.permit.withPermit(Effect.suspend(work)) : work()
  }
  // Some failures, such as a full disk, make the engine roll back by itself; what follows must not be kept alone.
  return busy ? work() : Exit.fail(failed(ended("The transaction was rolled back by the database")))
}

/** Runs the body in a transaction, or in a savepoint of the one the task is already in; `behavior` then has no effect. */
export const withTransaction = <A, E, R>(
  connection: SqliteConnection,
  body: Effect.Effect<A, E, R>,
  behavior: Behavior = "deferred",
): Effect.Effect<A, E | SqlError.SqlError, R> =>
  Effect.uninterruptibleMask((restore) =>
    Effect.withFiber((fiber) => {
      const parent = current(connection, fiber.context)
      if (parent !== undefined) {
        return run(connection, restore(body), new Transaction(parent), savepoint(parent.depth + 1))
      }
      const outermost = new Transaction(undefined)
      return Effect.tap(
        connection.permit.withPermit(
          run(connection, Effect.tap(restore(body), yieldEarly(outermost)), outermost, `begin ${behavior}`),
        ),
        // The permit is free again here, so this work may use the database like any other.
        () =>
          outermost.afterCommit.length === 0
            ? Effect.void
            : Effect.forEach(outermost.afterCommit, logged, { discard: true }),
      )
    }),
  )

/**
 * Runs an effect once everything written so far is committed: at once outside a transaction, otherwise after the
 * outermost commit, with the context it has here. A rollback drops what was asked for inside the part rolled back.
 */
export const afterCommit = <R>(
  connection: SqliteConnection,
  effect: Effect.Effect<void, never, R>,
): Effect.Effect<void, never, R> =>
  Effect.withFiber((fiber) => {
    const transaction = current(connection, fiber.context)
    if (transaction === undefined) return effect
    const context = fiber.context as Context.Context<R>
    transaction.afterCommit.push(Effect.updateContext(effect, () => context))
    return Effect.void
  })

/**
 * Yields while the permit is still held if the task is due to do so soon. It could otherwise yield between the commit
 * and the work that waits for it, and a later transaction's work would come first.
 */
const yieldEarly = (transaction: Transaction) =>
  Effect.withFiber((fiber) =>
    transaction.afterCommit.length > 0 && fiber.currentOpCount * 2 > fiber.cache.maxOpsBeforeYield
      ? Effect.yieldNow
      : Effect.void,
  )

const savepoint = (depth: number) => `savepoint effect_sql_${depth}`

const run = <A, E, R>(
  connection: SqliteConnection,
  body: Effect.Effect<A, E, R>,
  transaction: Transaction,
  opening: string,
): Effect.Effect<A, E | SqlError.SqlError, R> =>
  Effect.suspend((): Effect.Effect<A, E | SqlError.SqlError, R> => {
    const opened = connection.records(opening)
    if (Exit.isFailure(opened)) return Exit.failCause(opened.cause)
    return Effect.flatMap(
      Effect.exit(Effect.provideService(body, connection.transaction, transaction) as Effect.Effect<A, E, R>),
      (outcome) => finish(connection, transaction, outcome),
    )
  })

const finish = <A, E>(
  connection: SqliteConnection,
  transaction: Transaction,
  outcome: Exit.Exit<A, E>,
): Exit.Exit<A, E | SqlError.SqlError> => {
  const { parent, depth } = transaction
  transaction.open = false
  for (let level = parent; level !== undefined; level = level.parent) {
    // Its savepoint went with the transaction around it, and the name may by now be another's.
    if (!level.open) return Exit.isFailure(outcome) ? outcome : Exit.fail(ended("The enclosing transaction has ended"))
  }

  if (Exit.isFailure(outcome)) {
    if (!connection.native.isTransaction) return outcome
    const undone = parent === undefined ? connection.records("rollback") : undo(connection, depth)
    return Exit.isFailure(undone) ? Exit.failCause(undone.cause) : outcome
  }

  const kept = connection.records(parent === undefined ? "commit" : `release ${savepoint(depth)}`)
  if (Exit.isSuccess(kept)) {
    parent?.afterCommit.push(...transaction.afterCommit)
    return outcome
  }
  if (parent === undefined) connection.records("rollback")
  return Exit.failCause(kept.cause)
}

const undo = (connection: SqliteConnection, depth: number) => {
  const undone = connection.records(`rollback to ${savepoint(depth)}`)
  return Exit.isFailure(undone) ? undone : connection.records(`release ${savepoint(depth)}`)
}

/** The commit stands, so neither its caller nor the rest of the work pays for a fault in one piece. */
const logged = (effect: Effect.Effect<void>) =>
  Effect.catchCause(effect, (cause) => Effect.logError("Work after a commit failed", cause))

const ended = (message: string) =>
  new SqlError.SqlError({
    reason: new SqlError.UnknownError({ cause: new Error(message), message, operation: "transaction" }),
  })
