/** A draft over values that have changed since it was begun: what the user has not edited follows them. */
export function rebased<Draft extends object>(draft: Draft, from: Draft, to: Draft): Draft {
  const shown = new Map(Object.entries(from))
  const edited = Object.entries(draft).filter(([field, value]) => shown.get(field) !== value)
  return { ...to, ...Object.fromEntries(edited) }
}
