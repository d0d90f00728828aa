// Ranks paths and names by how well a few typed characters fit them. A text fits when it holds these characters in
// their order, whatever their case; blanks in the query don't count.

const isWordStart = (text: string, at: number) => {
  if (at === 0) return true
  const before = text[at - 1]!
  // A character without upper and lower case is no letter, and part of a word only if it is a digit.
  if (before.toLowerCase() === before.toUpperCase() && !(before >= "0" && before <= "9")) return true
  return text[at] !== text[at]!.toLowerCase() && before === before.toLowerCase()
}

/** Fewer pieces are better, and so are pieces at the start of words, in the last part of a path, in a short text. */
const penalty = (text: string, places: ReadonlyArray<number>) => {
  let sum = text.length / 50
  for (const [index, place] of places.entries()) {
    if (index > 0 && places[index - 1] === place - 1) continue
    sum += isWordStart(text, place) ? 4 : 10
  }
  return places.length > 0 && places[0]! <= text.lastIndexOf("/", text.length - 2) ? sum + 3 : sum
}

const whole = (query: string, start: number) => Array.from({ length: query.length }, (_, index) => start + index)

/** The places of the query's characters, sought from the end: the last part of a path says most about it. */
const backward = (query: string, text: string) => {
  const places: Array<number> = []
  let end = text.length
  for (let index = query.length - 1; index >= 0; index--) {
    const place = end === 0 ? -1 : text.lastIndexOf(query[index]!, end - 1)
    if (place === -1) return undefined
    places[index] = end = place
  }
  return places
}

const forward = (query: string, text: string, start: number) => {
  let next = start
  return Array.from(query, (character) => {
    const place = text.indexOf(character, next)
    next = place + 1
    return place
  })
}

const judge = (query: string, text: string) => {
  const lower = text.toLowerCase()
  const start = lower.lastIndexOf(query)
  if (start !== -1) return penalty(text, whole(query, start))
  const places = backward(query, lower)
  return places && Math.min(penalty(text, places), penalty(text, forward(query, lower, places[0]!)))
}

/** The texts that fit, best first, at most `limit` of them. */
export const rank = (query: string, texts: Iterable<string>, limit: number): Array<string> => {
  const wanted = query.toLowerCase().replace(/\s+/g, "")
  let best: Array<{ readonly text: string; readonly penalty: number }> = []
  let worst = Number.POSITIVE_INFINITY
  const trim = () => {
    best = best.sort((a, b) => a.penalty - b.penalty).slice(0, limit)
    if (best.length === limit) worst = best[limit - 1]!.penalty
  }
  for (const text of texts) {
    const found = judge(wanted, text)
    if (found === undefined || found >= worst) continue
    best.push({ text, penalty: found })
    if (best.length >= 2 * limit + 100) trim()
  }
  trim()
  return best.map(({ text }) => text)
}
