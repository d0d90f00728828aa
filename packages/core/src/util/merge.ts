// Deep merge of plain records that came from outside, and look-ups in records by names that did.

export const isPlainObject = (value: unknown): value is Record<string, unknown> => {
  if (typeof value !== "object" || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** The value under a name. What a record inherits, such as "constructor", is none of its values. */
export const own = <A>(record: Readonly<Record<string, A>> | undefined, name: string): A | undefined =>
  record && Object.hasOwn(record, name) ? record[name] : undefined

/**
 * Lays `over` on `base` without changing either: records merge key by key, everything else is replaced. Only own keys
 * count and `__proto__` is skipped, so outside data cannot reach a prototype.
 */
export const mergeDeep = <A, B>(base: A, over: B): A & B => {
  if (!isPlainObject(base) || !isPlainObject(over)) return over as A & B
  const result: Record<string, unknown> = {}
  for (const source of [base, over]) {
    for (const key of Object.keys(source)) {
      if (key === "__proto__") continue
      const known = own(result, key)
      result[key] = isPlainObject(known) ? mergeDeep(known, source[key]) : source[key]
    }
  }
  return result as A & B
}

export const mapValues = <A, B>(
  record: Readonly<Record<string, A>>,
  change: (value: A, key: string) => B,
): Record<string, B> => Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value, key)]))
