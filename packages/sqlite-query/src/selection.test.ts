/*
 * Runs a table of cases through the two steps of row mapping: a selection is flattened into
 * ordered fields, then the mapper built from them turns one raw row into a record. The cases cover
 * decoding, nesting and the nulls of outer joins, without a database.
 */
import { getTableColumns, sql } from "drizzle-orm"
import { integer, sqliteTable, text } from "drizzle-orm/sqlite-core"
import { expect, test } from "vitest"
import * as Selection from "./selection.ts"

/**
 * One column that needs no decoding, one stored as 0 or 1, and one stored as JSON text.
 */
const User = sqliteTable("user", { id: text(), admin: integer({ mode: "boolean" }), tags: text({ mode: "json" }) })
const Pet = sqliteTable("pet", { name: text(), age: integer() })

/**
 * In the outer join case pet starts at index 3. That value is null and pet is marked false, so the
 * whole record becomes null although age holds 4.
 */
const selections = [
  {
    name: "decodes by column",
    selection: getTableColumns(User),
    row: ["u1", 0, '["a"]'],
    record: { id: "u1", admin: false, tags: ["a"] },
  },
  {
    name: "keeps null as null",
    selection: getTableColumns(User),
    row: ["u1", null, null],
    record: { id: "u1", admin: null, tags: null },
  },
  {
    name: "nests by key, in the selection's order",
    selection: { count: sql`count(*)`.mapWith(String), pet: Pet, owner: { id: User.id, of: { pet: Pet.name } } },
    row: [2, "Rex", 4, "u1", "Rex"],
    record: { count: "2", pet: { name: "Rex", age: 4 }, owner: { id: "u1", of: { pet: "Rex" } } },
  },
  {
    name: "a table without a joined row is null as a whole",
    selection: { user: User, pet: Pet },
    joins: { user: true, pet: false },
    row: ["u1", 1, null, null, 4],
    record: { user: { id: "u1", admin: true, tags: null }, pet: null },
  },
  {
    name: "a table that always has a row keeps its null columns",
    selection: { user: User, pet: Pet },
    joins: { user: true, pet: true },
    row: [null, 1, null, null, 4],
    record: { user: { id: null, admin: true, tags: null }, pet: { name: null, age: 4 } },
  },
  {
    name: "a record of several tables is never null as a whole",
    selection: { both: { pet: Pet.name, user: User.id } },
    joins: { user: true, pet: false },
    row: [null, "u1"],
    record: { both: { pet: null, user: "u1" } },
  },
]

// Cases without `joins` leave it undefined, and then no record is nulled as a whole.
test.each(selections)("$name", ({ selection, joins, row, record }) => {
  expect(Selection.mapper(Selection.order(selection), joins)(row)).toEqual(record)
})
