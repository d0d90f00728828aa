// Picks the value of the best pattern out of a map of patterns, for a text or for a command in pieces.
import { match } from "@zodezidez/core/util/wildcard"

export { match }

type Patterns<Value> = Readonly<Record<string, Value>>

/** The longest pattern that fits wins; of equally long ones, the last by name. */
const best = <Value>(patterns: Patterns<Value>, fits: (pattern: string) => boolean): Value | undefined =>
  Object.entries(patterns)
    .toSorted(([a], [b]) => b.length - a.length || (a < b ? 1 : -1))
    .find(([pattern]) => fits(pattern))?.[1]

export const all = <Value>(input: string, patterns: Patterns<Value>) =>
  best(patterns, (pattern) => match(input, pattern))

/** A pattern's first word must fit the head; its others must fit words of the tail in their order, with any between. */
export const allStructured = <Value>(
  input: { readonly head: string; readonly tail: ReadonlyArray<string> },
  patterns: Patterns<Value>,
) =>
  best(patterns, (pattern) => {
    const [head = "", ...tail] = pattern.split(/\s+/)
    return match(input.head, head) && matchSequence(input.tail, tail)
  })

/** Each word takes the first token that fits, which leaves the most for the next. */
const matchSequence = (tokens: ReadonlyArray<string>, words: ReadonlyArray<string>) => {
  const wanted = words.filter((word) => word !== "*")
  let next = 0
  for (const token of tokens) {
    if (next === wanted.length) break
    if (match(token, wanted[next]!)) next++
  }
  return next === wanted.length
}
