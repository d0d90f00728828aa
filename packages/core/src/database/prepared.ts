// For plain operations that take the query handle: their SQL text is built once for each handle.
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"

export const preparedOnce = <Statements>(prepare: (db: EffectSQLiteDatabase) => Statements) => {
  const known = new WeakMap<EffectSQLiteDatabase, Statements>()
  return (db: EffectSQLiteDatabase): Statements => {
    if (!known.has(db)) known.set(db, prepare(db))
    return known.get(db)!
  }
}
