// Deep merge of plain records that came from outside.

export const isPlainObject = (value: unknown): value is Record<string, unknown> => {
  if (typeof value !== "object" || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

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
      const known = Object.hasOwn(result, key) ? result[key] : undefined
      result[key] = isPlainObject(known) ? mergeDeep(known, source[key]) : source[key]
    }
  }
  return result as A & B
}
