// For tests: a client on a private in-memory database, with the texts of all statements that reach it.
import { Effect, Layer } from "effect"
import { SqliteClient } from "./client.ts"
import { SqliteConnection } from "./connection.ts"

class RecordingConnection extends SqliteConnection {
  readonly texts: Array<string> = []

  override records(...call: Parameters<SqliteConnection["records"]>) {
    this.texts.push(call[0])
    return super.records(...call)
  }
}

const open = Effect.acquireRelease(
  Effect.sync(() => new RecordingConnection(":memory:")),
  (connection) => Effect.sync(() => connection.close()),
)

export const layer = Layer.effect(
  SqliteClient,
  Effect.map(open, (connection) => ({ connection, spanAttributes: {}, loadExtension: () => Effect.void })),
)

/** The statements run so far that open or end a transaction or a savepoint. */
export const boundaries = Effect.map(SqliteClient, ({ connection }) =>
  (connection as RecordingConnection).texts.filter((text) => /^(begin|commit|rollback|release|savepoint)/.test(text)),
)
