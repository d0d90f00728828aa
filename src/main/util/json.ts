// JSON from outside.

/**
 * Parsed, a small value takes twenty times its text. So a hostile host could end this process with a text that is still
 * short enough to be read. An attachment is one value, however long.
 */
const MAX_VALUES = 8_000_000
/** A few million lists, one in the other, would hold this process for many seconds, and no honest answer needs many. */
const MAX_DEPTH = 1000

const QUOTE = 0x22
const BACKSLASH = 0x5c

/** The place of the closing quote. */
function endOfString(text: string, start: number) {
  for (let end = text.indexOf('"', start + 1); end !== -1; end = text.indexOf('"', end + 1)) {
    let backslashes = 0
    while (text.charCodeAt(end - 1 - backslashes) === BACKSLASH) backslashes++
    if (backslashes % 2 === 0) return end
  }
  return text.length
}

function isTooMuch(text: string) {
  let values = 0
  let depth = 0
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    // Each value but the outermost follows one of "," "[" and "{".
    if (code === QUOTE) index = endOfString(text, index)
    else if (code === 0x2c) values++
    else if (code === 0x5b || code === 0x7b) {
      values++
      depth++
    } else if (code === 0x5d || code === 0x7d) depth--
    if (depth > MAX_DEPTH || values > MAX_VALUES) return true
  }
  return false
}

export const parseJson = (text: string): unknown => {
  if (isTooMuch(text)) throw new Error("Слишком большой объём данных.")
  return JSON.parse(text)
}

/** For a text that counts as no answer when it is no JSON. */
export const jsonOrNothing = (text: string): unknown => {
  try {
    return parseJson(text)
  } catch {
    return undefined
  }
}
