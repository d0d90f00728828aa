// Backslash sequences, which models write in place of the characters that they stand for, or the other way round.

const values: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "\r" }

export const unescape = (text: string) =>
  text.replace(/\\([ntr'"`\\\n$])/g, (_, character) => values[character] ?? character)

const unitsOf = (text: string) => text.match(/\\[ntr'"`\\\n$]|[\s\S]/g) ?? []

/** `next` with the escapes of the file, if `found` differs from `old` in nothing but these. */
export const respellEscapes = (next: string, old: string, found: string) => {
  const [given, own] = [unitsOf(old), unitsOf(found)]
  const spellings = new Map<string, string>()
  if (given.length !== own.length) return undefined
  for (const [index, unit] of given.entries()) {
    const spelling = own[index]!
    // What the file spells in two ways can't be told for new text.
    if (unescape(unit) !== unescape(spelling) || (spellings.get(unit) ?? spelling) !== spelling) return undefined
    spellings.set(unit, spelling)
  }
  return unitsOf(next)
    .map((unit) => spellings.get(unit) ?? unit)
    .join("")
}
