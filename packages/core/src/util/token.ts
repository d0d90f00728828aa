// How many tokens a text has, near enough: no provider's own count is used for what hasn't been sent yet.
export const CHARACTERS_PER_TOKEN = 4

export const estimate = (text: string): number => Math.round(text.length / CHARACTERS_PER_TOKEN)

const isDigit = (code: number) => code >= 48 && code <= 57
const isCapital = (code: number) => code >= 65 && code <= 90
const isSmall = (code: number) => code >= 97 && code <= 122

/** How many characters of one kind make a token: of prose most of a word, but of numbers a single digit. */
const lengthOf = (code: number) => {
  if (isDigit(code)) return 1
  if (isSmall(code) || isCapital(code)) return 6
  if (code < 0x800) return 2
  // The second half of a surrogate pair belongs to the first.
  return code >= 0xd800 && code <= 0xdfff ? 2 : 1
}

/** Where the tokens of a text begin, rather too many than too few: for a text that must fit. */
export const starts = (text: string): ReadonlyArray<number> => {
  const found: Array<number> = []
  let [length, taken] = [0, 0]
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    // A blank belongs to the word behind it.
    if (code === 32 && !isDigit(text.charCodeAt(at + 1))) {
      length = 0
      continue
    }
    const own = lengthOf(code)
    if (own === length && taken < own && !isCapital(code)) taken++
    else {
      found.push(at)
      length = own
      taken = 1
    }
  }
  return found
}

const LEFT_OUT = "[The middle was left out to fit the context]"

/** A text with a notice in place of its middle. `starts` says where its tokens begin, and `tokens` how many stay. */
export const withoutMiddle = (text: string, starts: ReadonlyArray<number>, tokens: number, notice = LEFT_OUT) => {
  const half = Math.floor(tokens / 2)
  const [head, tail] = [text.slice(0, starts[half]), half > 0 ? text.slice(starts.at(-half)) : ""]
  return [head, notice, tail].filter(Boolean).join("\n\n")
}
