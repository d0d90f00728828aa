// Results of selects can be kept in a cache that the program provides. By default there is none, and no statement
// takes this road.
import { type Cache, hashQuery, type MutationOption } from "drizzle-orm/cache/core/cache"
import type { CacheConfig } from "drizzle-orm/cache/core/types"
import { Context, Effect } from "effect"

export class QueryCache extends Context.Service<QueryCache, Cache>()("@zodezidez/sqlite-query/QueryCache") {}

/** How one select is kept: under a tag or its own text, until its time is up or one of its tables changes. */
export interface CacheSettings {
  readonly enabled: boolean
  readonly autoInvalidate?: boolean
  readonly tag?: string
  readonly config?: CacheConfig
}

/** What a statement does to which tables. */
export interface StatementUse {
  readonly type: "select" | "insert" | "update" | "delete"
  readonly tables: ReadonlyArray<string>
  readonly cache?: CacheSettings | undefined
}

const everySelect: CacheSettings = { enabled: true, autoInvalidate: true }

/** The use as the cache has to know it; nothing when the statement passes it by. */
export const cachedUse = (cache: Cache, use: StatementUse): StatementUse | undefined => {
  if (use.type !== "select") return use.tables.length > 0 ? use : undefined
  const settings = use.cache ?? (cache.strategy() === "all" ? everySelect : undefined)
  return settings?.enabled ? { ...use, cache: settings } : undefined
}

/** Tells the cache of a write, or asks it before a select runs. Rows are kept as the database gave them. */
export const throughCache = <Rows extends ReadonlyArray<unknown>, E>(
  cache: Cache,
  { type, tables: used, cache: settings }: StatementUse,
  text: string,
  params: ReadonlyArray<unknown>,
  run: Effect.Effect<Rows, E>,
): Effect.Effect<Rows, unknown> => {
  const tables = [...used]
  if (type !== "select") return Effect.tap(run, () => ask(() => cache.onMutate({ tables })))
  const { tag, autoInvalidate = false, config } = settings!
  return Effect.gen(function* () {
    const key = tag ?? (yield* ask(() => hashQuery(text, [...params])))
    const known = yield* ask(() => cache.get(key, tables, tag !== undefined, autoInvalidate))
    if (known !== undefined) return known as unknown as Rows
    const rows = yield* run
    yield* ask(() => cache.put(key, rows, autoInvalidate ? tables : [], tag !== undefined, config))
    return rows
  })
}

/** Drops what is kept of some tables or under some tags. */
export const invalidate = (cache: Cache, what: MutationOption) => ask(() => cache.onMutate(what))

const ask = <A>(question: () => Promise<A>) => Effect.tryPromise({ try: question, catch: (error) => error })
