// The runtime's own SQL client over the connection that the typed statements use, for code that writes plain SQL. Both
// take part in the same transactions. Names are transformed here alone.
import { SqliteClient } from "@zodezidez/sqlite-query/client"
import type { Rows, SqliteConnection } from "@zodezidez/sqlite-query/connection"
import { afterCommit, current, onConnection, withTransaction } from "@zodezidez/sqlite-query/transaction"
import { Context, Effect, identity, Layer, Stream } from "effect"
import * as Reactivity from "effect/reactivity/Reactivity"
import * as SqlClient from "effect/sql/SqlClient"
import type { Connection } from "effect/sql/SqlConnection"
import type { SqlError } from "effect/sql/SqlError"
import * as Statement from "effect/sql/Statement"

const TypeId = "~@zodezidez-ai/core/database/SqliteNode"

export interface Options {
  /** Makes a column's or table's name from the one that a statement uses. */
  readonly transformQueryNames?: (name: string) => string
  /** Makes the keys of result rows from the columns' names. */
  readonly transformResultNames?: (name: string) => string
}

/** A connection that waits for its turn, or one for whoever holds the permit. */
const connect = (native: SqliteConnection, waits: boolean): Connection => {
  const reader =
    <Row>(run: (text: string, params: ReadonlyArray<unknown>, safeIntegers: boolean) => Rows<Row>) =>
    (text: string, params: ReadonlyArray<unknown>): Effect.Effect<ReadonlyArray<Row>, SqlError> =>
      Effect.withFiber((fiber) => {
        const work = () => run(text, params, Context.get(fiber.context, SqlClient.SafeIntegers))
        return waits ? onConnection(native, fiber.context, work, identity) : work()
      })
  const records = reader(native.records.bind(native))
  const arrays = reader(native.arrays.bind(native))
  const execute: Connection["execute"] = (text, params, transform) =>
    Effect.map(records(text, params), (rows) => transform?.(rows) ?? rows)
  return {
    execute,
    executeUnprepared: execute,
    executeRaw: records,
    executeValues: arrays,
    executeValuesUnprepared: arrays,
    executeStream: () => Stream.die(new Error("executeStream not implemented")),
  }
}

export const make = Effect.fnUntraced(
  function* <Config extends Options>(options: Config) {
    const { connection: native, spanAttributes, loadExtension } = yield* SqliteClient
    const shared = connect(native, true)

    const client = yield* SqlClient.make({
      acquirer: Effect.succeed(shared),
      transactionAcquirer: Effect.withFiber((fiber) =>
        current(native, fiber.context) === undefined
          ? Effect.as(native.permit.takeScoped(1), connect(native, false))
          : Effect.succeed(shared),
      ),
      compiler: Statement.makeCompilerSqlite(options.transformQueryNames),
      driver: "sqlite-node",
      spanAttributes: [...Object.entries(spanAttributes), ["db.system.name", "sqlite"]],
      transformRows: options.transformResultNames && Statement.defaultTransforms(options.transformResultNames).array,
    })
    return Object.assign(client, {
      [TypeId]: TypeId,
      config: options,
      loadExtension,
      withTransaction: <A, E, R>(body: Effect.Effect<A, E, R>) => withTransaction(native, body),
      afterCommit: <R>(effect: Effect.Effect<void, never, R>) => afterCommit(native, effect),
    })
  },
  Effect.provideServiceEffect(Reactivity.Reactivity, Reactivity.make),
)

export const layer = (options: Options) => Layer.effect(SqlClient.SqlClient, make(options))
