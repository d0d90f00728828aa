// The stored secrets with which integrations are connected. An integration has at most one.
import { ID, Value } from "@zodezidez/schema/credential"
import * as Integration from "@zodezidez/schema/integration-id"
import { asc, eq, type SQL } from "drizzle-orm"
import { Context, Effect, Layer, Schema } from "effect"
import { CredentialTable as Table } from "./credential/sql.ts"
import * as Database from "./database.ts"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as KeyedMutex from "./util/keyed-mutex.ts"

export { ID, Key, OAuth, Value } from "@zodezidez/schema/credential"

export const Info = Schema.Struct({
  id: ID,
  integrationID: Integration.ID,
  label: Schema.String,
  value: Value,
}).annotate({ identifier: "Credential.Info" })
export type Info = typeof Info.Type

export interface CreateInput {
  readonly integrationID: Integration.ID
  /**
   * Becomes "default" when it is left out.
   */
  readonly label?: string | undefined
  readonly value: Value
}

/** What is absent keeps its content, and so does a label that is empty. */
export interface Changes {
  readonly label?: string | undefined
  readonly value?: Value | undefined
}

/** Every failure is a defect. Lists begin with the oldest. */
export interface Interface {
  readonly all: () => Effect.Effect<ReadonlyArray<Info>>
  readonly list: (integrationID: Integration.ID) => Effect.Effect<ReadonlyArray<Info>>
  readonly get: (id: ID) => Effect.Effect<Info | undefined>
  /** Replaces the integration's earlier credentials. */
  readonly create: (input: CreateInput) => Effect.Effect<Info>
  readonly update: (id: ID, changes: Changes) => Effect.Effect<void>
  readonly remove: (id: ID) => Effect.Effect<void>
  /** Lets one task at a time read, renew and write a credential, whichever location it works for. */
  readonly exclusively: (id: ID) => <A, E, R>(task: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Credential") {}

/** The schema's own complaint would quote the secret. */
const checked = (record: unknown) => {
  // `Schema.is` only tests, so the record comes back unchanged. The error below names no field,
  // and inside an effect it ends up as a defect.
  if (Schema.is(Info)(record)) return record
  throw new Error("A credential has no valid form")
}

/**
 * Changes the type only: the value goes to the table just as it is.
 */
const encode = (value: Value) => value as typeof Value.Encoded

const make = Effect.gen(function* () {
  const { db } = yield* Database.Service

  // `all`, `list` and `get` share this query, and without a condition it reads the whole table.
  // Database failures become defects.
  const select = Effect.fnUntraced(function* (where: SQL | undefined) {
    const rows = yield* db.select().from(Table).where(where).orderBy(asc(Table.time_created))
    // A row without an integration is left out, so `get` finds nothing for its ID either. One
    // malformed row makes the whole call die, even when the others are valid.
    return rows.flatMap(({ id, integration_id: integrationID, label, value }) =>
      integrationID ? [checked({ id, integrationID, label, value })] : [],
    )
  }, Effect.orDie)

  // `update` and `remove` do not take the lock of `exclusively` themselves. Whoever renews a
  // credential must put the reading, the renewal and the writing inside one locked task.
  return Service.of({
    all: Effect.fn("Credential.all")(() => select(undefined)),
    list: Effect.fn("Credential.list")((integrationID) => select(eq(Table.integration_id, integrationID))),
    get: Effect.fn("Credential.get")((id) => Effect.map(select(eq(Table.id, id)), ([found]) => found)),
    create: Effect.fn("Credential.create")(function* ({ integrationID, label = "default", value }) {
      // Checked before the database is touched, so an invalid value leaves the earlier credential
      // in place.
      const info = checked({ id: ID.create(), integrationID, label, value })
      // Deleting and inserting share a transaction: if the insert fails, the earlier credential is
      // still there, and no reader finds the integration without one in between.
      yield* db.transaction((transaction) =>
        Effect.andThen(
          transaction.delete(Table).where(eq(Table.integration_id, integrationID)),
          transaction.insert(Table).values({ id: info.id, integration_id: integrationID, label, value: encode(value) }),
        ),
      )
      return info
    }, Effect.orDie),
    update: Effect.fn("Credential.update")(function* (id, { label, value }) {
      // Drizzle refuses an update that sets no column, so a call without content ends here.
      if (!label && !value) return
      // Spreading an empty label or an absent value adds no key. With { label: "", value } only
      // the value is written.
      const changes = { ...(label && { label }), ...(value && { value: encode(value) }) }
      // An unknown ID matches no row, and the call still succeeds.
      yield* db.update(Table).set(changes).where(eq(Table.id, id))
    }, Effect.orDie),
    remove: Effect.fn("Credential.remove")(function* (id) {
      yield* db.delete(Table).where(eq(Table.id, id))
    }, Effect.orDie),
    exclusively: KeyedMutex.makeUnsafe().withLock,
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })
