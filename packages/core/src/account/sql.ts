// Cloud accounts that the user signed in to, and which of them is active.
import { integer, primaryKey, sqliteTable, text } from "drizzle-orm/sqlite-core"
import { timestamps } from "../database/columns.ts"

const tokens = () => ({
  email: text().notNull(),
  url: text().notNull(),
  access_token: text().notNull(),
  refresh_token: text().notNull(),
  /** Epoch milliseconds. */
  token_expiry: integer(),
})

export const AccountTable = sqliteTable("account", { id: text().primaryKey(), ...tokens(), ...timestamps() })

/** A single row, with this id. */
export const ACCOUNT_STATE_ID = 1

export const AccountStateTable = sqliteTable("account_state", {
  id: integer().primaryKey(),
  active_account_id: text().references(() => AccountTable.id, { onDelete: "set null" }),
  active_org_id: text(),
})

/** Part of the file format; nothing uses it. */
export const ControlAccountTable = sqliteTable(
  "control_account",
  {
    ...tokens(),
    active: integer({ mode: "boolean" })
      .notNull()
      .$default(() => false),
    ...timestamps(),
  },
  (table) => [primaryKey({ name: "control_account_pk", columns: [table.email, table.url] })],
)
