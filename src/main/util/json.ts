// JSON from outside.

/**
 * Parsed, a small value takes twenty times its text. So a hostile host could end this process with a text that is still
 * short enough to be read. An attachment is one value, however long.
 */
const MAX_VALUES = 8_000_000

function hasTooManyValues(text: string) {
  if (text.length <= MAX_VALUES) return false
  let values = 0
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    // Each value but the outermost follows one of "," "[" and "{".
    if (code === 0x2c || code === 0x5b || code === 0x7b) values++
  }
  return values > MAX_VALUES
}

export const parseJson = (text: string): unknown => {
  if (hasTooManyValues(text)) throw new Error("Слишком большой объём данных.")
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
