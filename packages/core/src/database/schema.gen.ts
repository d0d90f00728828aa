// The whole schema of a new database, generated from the table declarations. Older files reach the same schema through
// the migrations.
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { getTableName, type Table } from "drizzle-orm"
import { getTableConfig, type SQLiteColumn, type SQLiteTable } from "drizzle-orm/sqlite-core"
import { Effect } from "effect"
import * as Account from "../account/sql.ts"
import { CredentialTable } from "../credential/sql.ts"
import * as Event from "../event/sql.ts"
import { PermissionTable } from "../permission/sql.ts"
import * as Project from "../project/sql.ts"
import * as Session from "../session/sql.ts"
import { WorkspaceTable } from "../workspace/sql.ts"
import { DataMigrationTable } from "./sql.ts"

/**
 * A table may stand before one that its foreign keys name, because SQLite does not look for the
 * parent when it creates the child.
 */
const tables: ReadonlyArray<SQLiteTable> = [
  WorkspaceTable,
  DataMigrationTable,
  Account.AccountStateTable,
  Account.AccountTable,
  Account.ControlAccountTable,
  CredentialTable,
  Event.EventSequenceTable,
  Event.EventTable,
  PermissionTable,
  Project.ProjectDirectoryTable,
  Project.ProjectTable,
  Session.MessageTable,
  Session.PartTable,
  Session.SessionContextEpochTable,
  Session.SessionInputTable,
  Session.SessionMessageTable,
  Session.SessionTable,
  Session.TodoTable,
  Session.SessionShareTable,
]

/**
 * The name goes in as it is, so it must not contain a backtick itself.
 */
const quote = (name: string) => `\`${name}\``
/**
 * The columns of an index may be typed as SQL expressions too, hence the loose parameter. The cast
 * holds only while every key and index names plain columns.
 */
const list = (columns: ReadonlyArray<object>) =>
  columns.map((column) => quote((column as SQLiteColumn).name)).join(", ")

/**
 * Doubling the quotes keeps a text in one piece: it's becomes 'it''s'. Other values go in bare,
 * such as 0 or null.
 */
const literal = (value: unknown) => (typeof value === "string" ? `'${value.replaceAll("'", "''")}'` : String(value))

/**
 * For example, a required integer column named size with the default 0 gives `size` integer
 * DEFAULT 0 NOT NULL.
 */
const define = (column: SQLiteColumn) => {
  // The primary key is tested first, so such a column gets PRIMARY KEY alone even when it is also
  // marked as not null.
  const constraint = column.primary ? " PRIMARY KEY" : column.notNull ? " NOT NULL" : ""
  // Only constants become defaults of the database; functions fill their column when a statement is built.
  const fallback = column.default === undefined ? "" : ` DEFAULT ${literal(column.default)}`
  return `${quote(column.name)} ${column.getSQLType()}${fallback}${constraint}`
}

/**
 * The columns must come before the table's constraints, as SQLite's grammar demands.
 */
export const createTable = (table: SQLiteTable) => {
  const { name, columns, primaryKeys, foreignKeys } = getTableConfig(table)
  const parts = [
    ...columns.map(define),
    ...primaryKeys.map((key) => `CONSTRAINT ${quote(key.getName())} PRIMARY KEY(${list(key.columns)})`),
    ...foreignKeys.map((key) => {
      // The reference is a function, resolved only now, so that declarations can name each other's
      // tables in any order.
      const { columns, foreignColumns, foreignTable } = key.reference()
      const target = `${quote(getTableName(foreignTable as Table))}(${list(foreignColumns)})`
      const action = key.onDelete === undefined ? "" : ` ON DELETE ${key.onDelete.toUpperCase()}`
      return `CONSTRAINT ${quote(`fk_${key.getName()}`)} FOREIGN KEY (${list(columns)}) REFERENCES ${target}${action}`
    }),
  ]
  return `CREATE TABLE IF NOT EXISTS ${quote(name)} (\n  ${parts.join(",\n  ")}\n)`
}

/**
 * Unlike the tables, an index is created without IF NOT EXISTS, so running all of this again on
 * the same database fails at the first index.
 */
const createIndexes = (table: SQLiteTable) =>
  getTableConfig(table).indexes.map(({ config }) => {
    const kind = config.unique ? "UNIQUE INDEX" : "INDEX"
    return `CREATE ${kind} ${quote(config.name)} ON ${quote(getTableName(table))} (${list(config.columns)})`
  })

/** Creates every table and index. */
export const up = (transaction: EffectSQLiteDatabase) =>
  Effect.forEach([...tables.map(createTable), ...tables.flatMap(createIndexes)], (text) => transaction.run(text), {
    discard: true,
  })
