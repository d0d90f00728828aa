// The cloud accounts that the user is signed in to, with their tokens, and which of them is active.

import { ACCOUNT_STATE_ID, AccountStateTable, AccountTable } from "@zodezidez/core/account/sql"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { eq, sql } from "drizzle-orm"
import { Context, Effect, Layer } from "effect"
import { type AccessToken, Account, AccountID, AccountRepoError, OrgID, type RefreshToken } from "./schema.ts"
import { normalizeServerUrl } from "./url.ts"

/**
 * An account as stored, tokens included. An `Account` is built from it without them.
 */
export type AccountRow = typeof AccountTable.$inferSelect

interface Tokens {
  readonly accessToken: AccessToken
  readonly refreshToken: RefreshToken
  /** Epoch milliseconds. */
  readonly expiry: number | undefined
}

/**
 * Each method fails with this one error. What the database said is kept as its cause.
 */
type Result<A> = Effect.Effect<A, AccountRepoError>

export interface Interface {
  /**
   * Gives undefined when no account is active.
   */
  readonly active: () => Result<Account | undefined>
  /** Every account. Only `active` tells the active organisation. */
  readonly list: () => Result<ReadonlyArray<Account>>
  /**
   * Replaces the active account and organisation together. Without an `orgID` the stored
   * organisation is cleared, not kept.
   */
  readonly use: (accountID: AccountID, orgID: OrgID | undefined) => Result<void>
  /**
   * Also leaves no account active if this was the active one.
   */
  readonly remove: (accountID: AccountID) => Result<void>
  /**
   * The only method that hands out tokens.
   */
  readonly getRow: (accountID: AccountID) => Result<AccountRow | undefined>
  /**
   * Writes to an account that is already stored. An unknown ID matches no row and adds none.
   */
  readonly persistToken: (tokens: Tokens & { readonly accountID: AccountID }) => Result<void>
  /** Stores an account, or replaces what is known of it, and makes it the active one. */
  readonly persistAccount: (
    account: Tokens & {
      readonly id: AccountID
      readonly email: string
      readonly url: string
      readonly orgID: OrgID | undefined
    },
  ) => Result<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/AccountRepo") {}

/**
 * The organisation comes as a separate argument because it is stored in the state table, not with
 * the account.
 */
const account = ({ id, email, url }: Pick<AccountRow, "id" | "email" | "url">, org: string | null) =>
  new Account({ id: AccountID.make(id), email, url, active_org_id: org === null ? null : OrgID.make(org) })

/**
 * A missing expiry must become null: Drizzle skips undefined values in an update, so the expiry of
 * the previous token would otherwise stay beside the new one.
 */
const tokenColumns = ({ accessToken, refreshToken, expiry }: Tokens) => ({
  access_token: accessToken,
  refresh_token: refreshToken,
  token_expiry: expiry ?? null,
})

const failed = Effect.mapError(
  (cause: unknown) => new AccountRepoError({ message: "Database operation failed", cause }),
)

export const make = Effect.gen(function* () {
  const { db } = yield* Database.Service

  // Writes the single state row, whose fixed ID makes a second activation overwrite the first. It
  // returns the query without running it, so that `use` can run it alone and `persistAccount`
  // within a transaction.
  const activate = (accountID: AccountID, orgID: OrgID | undefined) => {
    const active = { active_account_id: accountID, active_org_id: orgID ?? null }
    return db
      .insert(AccountStateTable)
      .values({ id: ACCOUNT_STATE_ID, ...active })
      .onConflictDoUpdate({ target: AccountStateTable.id, set: active })
  }

  return Service.of({
    active: Effect.fn("AccountRepo.active")(function* () {
      // The inner join yields no row when the state row is missing or its account ID is null.
      const row = yield* db
        .select({ account: AccountTable, org: AccountStateTable.active_org_id })
        .from(AccountStateTable)
        .innerJoin(AccountTable, eq(AccountTable.id, AccountStateTable.active_account_id))
        .where(eq(AccountStateTable.id, ACCOUNT_STATE_ID))
        .get()
      return row && account(row.account, row.org)
    }, failed),
    list: Effect.fn("AccountRepo.list")(function* () {
      // Sorts by SQLite's own row number, so accounts come in the order in which they were added.
      // Signing in again updates the row and keeps its place.
      const rows = yield* db.select().from(AccountTable).orderBy(sql`rowid`)
      return rows.map((row) => account(row, null))
    }, failed),
    use: Effect.fn("AccountRepo.use")(function* (accountID, orgID) {
      yield* activate(accountID, orgID)
    }, failed),
    remove: Effect.fn("AccountRepo.remove")(function* (accountID) {
      const inactive = { active_account_id: null, active_org_id: null }
      // The state changes only if it names this account, so removing another one leaves the active
      // account alone. One transaction keeps the state from naming a deleted account.
      yield* db.transaction(() =>
        Effect.andThen(
          db.update(AccountStateTable).set(inactive).where(eq(AccountStateTable.active_account_id, accountID)),
          db.delete(AccountTable).where(eq(AccountTable.id, accountID)),
        ),
      )
    }, failed),
    getRow: Effect.fn("AccountRepo.getRow")(function* (accountID) {
      return yield* db.select().from(AccountTable).where(eq(AccountTable.id, accountID)).get()
    }, failed),
    persistToken: Effect.fn("AccountRepo.persistToken")(function* (tokens) {
      yield* db.update(AccountTable).set(tokenColumns(tokens)).where(eq(AccountTable.id, tokens.accountID))
    }, failed),
    persistAccount: Effect.fn("AccountRepo.persistAccount")(function* ({ id, email, url, orgID, ...tokens }) {
      // Shared by the insert and the update on conflict. The URL is normalized before the
      // transaction starts, so one that cannot be parsed writes nothing. A path of `/api//` is
      // stored as `/api`.
      const known = { email, url: normalizeServerUrl(url), ...tokenColumns(tokens) }
      // The account is written before the state that refers to it, and if either write fails
      // neither remains.
      yield* db.transaction(() =>
        Effect.andThen(
          db
            .insert(AccountTable)
            .values({ id, ...known })
            .onConflictDoUpdate({ target: AccountTable.id, set: known }),
          activate(id, orgID),
        ),
      )
    }, failed),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Database.node] })
export const use = serviceUse(Service)
