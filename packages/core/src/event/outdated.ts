// Keeps the log from growing with the square of a turn. A user's message holds the whole files that its turn has changed,
// and each step logs it anew; so does a running command with its output. Only the latest event has to hold them.
import * as Event from "@zodezidez/schema/event"
import * as V1 from "@zodezidez/schema/v1/session"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, desc, eq, sql } from "drizzle-orm"
import { Effect } from "effect"
import { EventTable } from "./sql.ts"

type Data = Readonly<Record<string, any>>

const keyOf = ({ type, durable }: Event.AnyDefinition) => Event.versionedType(type, durable!.version)

/** For each kind of record, the field of its events that holds it, and what is left of it once there is a later one. */
const kinds = {
  message: {
    type: keyOf(V1.Event.MessageUpdated),
    field: "info",
    rest: ({ summary, ...info }: Data) => ({ ...info, ...(summary && { summary: { ...summary, diffs: [] } }) }),
    isLarge: ({ role, summary }: Data) => role === "user" && summary?.diffs?.length > 0,
  },
  part: {
    type: keyOf(V1.Event.PartUpdated),
    field: "part",
    rest: ({ state: { metadata: _, ...state }, ...part }: Data) => ({ ...part, state }),
    isLarge: ({ type, state }: Data) => type === "tool" && state.status === "running" && state.metadata !== undefined,
  },
} as const

type Kind = keyof typeof kinds

/** What an event still holds once a later one tells of the same record. Another server may have it in either form. */
export const outdated = (type: string, data: Data): Data => {
  const kind = Object.values(kinds).find((kind) => kind.type === type)
  if (!kind?.isLarge(data[kind.field])) return data
  return { ...data, [kind.field]: kind.rest(data[kind.field]) }
}

const prepare = (db: EffectSQLiteDatabase, { type, field }: (typeof kinds)[Kind]) => {
  const isRecord = sql`${EventTable.data} ->> ${sql.raw(`'$.${field}.id'`)} = ${sql.placeholder("id")}`
  return db
    .select({ id: EventTable.id, data: EventTable.data })
    .from(EventTable)
    .where(and(eq(EventTable.aggregate_id, sql.placeholder("session")), eq(EventTable.type, type), isRecord))
    .orderBy(desc(EventTable.seq))
    .limit(1)
    .prepare()
}

/** Makes the latest event of a record an outdated one, before the next is stored. */
export const make = (db: EffectSQLiteDatabase) => {
  const latest = { message: prepare(db, kinds.message), part: prepare(db, kinds.part) }
  const rewrite = db
    .update(EventTable)
    .set({ data: sql`${sql.placeholder("data")}` })
    .where(eq(EventTable.id, sql.placeholder("id")))
    .prepare()

  return Effect.fnUntraced(function* (kind: Kind, session: string, id: string) {
    const event = yield* latest[kind].get({ session, id })
    if (event) yield* rewrite.run({ id: event.id, data: JSON.stringify(outdated(kinds[kind].type, event.data)) })
  })
}
