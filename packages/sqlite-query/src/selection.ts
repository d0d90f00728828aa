// How result rows become records. A selection (columns, expressions, tables, nested records) is flattened into the
// order of the statement's result columns, so that each value is found by its position.
import { Column, getTableColumns, getTableName, is, SQL, Subquery, Table } from "drizzle-orm"
import type { SelectedFieldsOrdered } from "drizzle-orm/sqlite-core"

export type Ordered = SelectedFieldsOrdered
type Row = ReadonlyArray<unknown>
type Decode = (value: unknown) => unknown

/** Which joined tables always have a row: true, or false for the optional side of an outer join. */
export type JoinNullability = Readonly<Record<string, boolean>>

export const order = (selection: Record<string, unknown>, parents: ReadonlyArray<string> = []): Ordered =>
  Object.entries(selection).flatMap(([key, field]): Ordered => {
    const path = [...parents, key]
    if (is(field, Column) || is(field, SQL) || is(field, SQL.Aliased) || is(field, Subquery)) {
      return [{ path, field } as Ordered[number]]
    }
    return order(is(field, Table) ? getTableColumns(field) : (field as Record<string, unknown>), path)
  })

/** Prepares the mapping of a selection's rows once, for all of them. */
export const mapper = (selection: Ordered, joins?: JoinNullability): ((row: Row) => Record<string, unknown>) => {
  const keys = selection.map(({ path }) => path[path.length - 1]!)
  const parents = selection.map(({ path }) => (path.length > 1 ? path.slice(0, -1) : undefined))
  const decoders = selection.map(({ field }) => decoder(field))
  const optional = joins === undefined ? [] : optionalGroups(selection, joins)

  return (row) => {
    const record: Record<string, unknown> = {}
    for (let i = 0; i < keys.length; i++) {
      const decode = decoders[i]
      const raw = row[i]
      const target = parents[i] === undefined ? record : descend(record, parents[i]!)
      target[keys[i]!] = raw === null || decode === undefined ? raw : decode(raw)
    }
    for (const { key, first } of optional) {
      if (row[first] === null) record[key] = null
    }
    return record
  }
}

const descend = (record: Record<string, unknown>, path: ReadonlyArray<string>) => {
  let node = record
  for (const key of path) {
    node[key] ??= {}
    node = node[key] as Record<string, unknown>
  }
  return node
}

const asIs = Column.prototype.mapFromDriverValue

const decoder = (field: Ordered[number]["field"]): Decode | undefined => {
  if (is(field, Column)) {
    return field.mapFromDriverValue === asIs ? undefined : (value) => field.mapFromDriverValue(value)
  }
  const expression = is(field, SQL) ? field : is(field, Subquery) ? field._.sql : field.sql
  const { decoder } = expression as unknown as { readonly decoder: { readonly mapFromDriverValue: Decode } }
  return (value) => decoder.mapFromDriverValue(value)
}

/**
 * The records of a joined table that an outer join may leave without a row. Its first selected column tells: the
 * record as a whole is then null.
 */
const optionalGroups = (selection: Ordered, joins: JoinNullability) => {
  const groups = new Map<string, { readonly key: string; readonly first: number; readonly tables: Set<string> }>()
  for (const [index, { path, field }] of selection.entries()) {
    if (!is(field, Column) || path.length !== 2) continue
    const key = path[0]!
    const group = groups.get(key) ?? { key, first: index, tables: new Set() }
    group.tables.add(getTableName(field.table))
    groups.set(key, group)
  }
  return [...groups.values()].filter(({ tables }) => tables.size === 1 && !joins[[...tables][0]!])
}
