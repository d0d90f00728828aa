// How large a script's values may grow, whatever limits its host sets. No time-out stops the engine inside one of its
// own functions, and too large an allocation ends the process, so sizes are checked before such a function runs.

export const MAX_ITEMS = 5_000_000
export const MAX_TEXT = 50_000_000
export const MAX_VISITS = 5_000_000
export const MAX_LOG_TEXT = 10_000_000
/** Listing the keys of an object can't be stopped, and takes far longer than going through as many items. */
const MAX_ADDED_FIELDS = 1_000_000

/** Ends the run: no `catch` of a script sees it, and no `finally` runs. */
export class LimitError extends Error {
  override readonly name = "LimitError"
}

export const tooLarge = (what: string, limit: number, unit: string) =>
  new LimitError(`${what} is too large: the limit is ${limit} ${unit}.`)

export const checkItems = (count: number) => {
  if (count > MAX_ITEMS) throw tooLarge("An array, Map or Set", MAX_ITEMS, "items")
}

/** A script has no symbols, so it neither sees nor copies this field. */
const addedFields = Symbol("addedFields")

/** Only assignments can make an object grow over many steps, so they are what is counted. */
export const countField = (object: object & { [addedFields]?: number }) => {
  object[addedFields] = (object[addedFields] ?? 0) + 1
  if (object[addedFields] > MAX_ADDED_FIELDS) throw tooLarge("An object", MAX_ADDED_FIELDS, "fields")
}

export const checkText = (length: number) => {
  if (length > MAX_TEXT) throw tooLarge("A string", MAX_TEXT, "characters")
}

/** A text made by `+` or `repeat` takes its memory only when it is first read, so many can't be read in one step. */
export const checkTexts = (values: ReadonlyArray<unknown>) => {
  let length = 0
  for (const value of values) if (typeof value === "string") length += value.length
  if (length > MAX_TEXT) throw tooLarge("The text compared in one step", MAX_TEXT, "characters")
}

export const append = <A>(list: Array<A>, items: ReadonlyArray<A>) => {
  const count = items.length
  checkItems(list.length + count)
  for (let index = 0; index < count; index++) list.push(items[index] as A)
  return list
}

export const collect = <A>(items: Iterable<A>) => {
  const list: Array<A> = []
  for (const item of items) checkItems(list.push(item))
  return list
}

export const joinTexts = (texts: ReadonlyArray<string>, separator = "") => {
  checkText(texts.reduce((length, text) => length + text.length + separator.length, -separator.length))
  return texts.join(separator)
}

/** What one walk over a value may spend. Parts that are shared count each time that they are met. */
export class Budget {
  readonly #label: string
  readonly #maxVisits: number
  #visits = 0
  #characters = 0

  constructor(label: string, maxVisits = MAX_VISITS) {
    this.#label = label
    this.#maxVisits = maxVisits
  }

  visit() {
    if (++this.#visits > this.#maxVisits) throw tooLarge(this.#label, this.#maxVisits, "values")
  }

  text(text: string) {
    this.characters(text.length)
    return text
  }

  /** A text that will be written as JSON, where a control character or a lone surrogate takes six. */
  quoted(text: string) {
    this.text(text)
    const isWellFormed = text.isWellFormed()
    for (let index = 0; index < text.length; index++) {
      const code = text.charCodeAt(index)
      if (code === 0x0a || code === 0x22 || code === 0x5c) this.characters(1)
      else if (code < 0x20 || (!isWellFormed && code >= 0xd800 && code <= 0xdfff)) this.characters(5)
    }
    return text
  }

  characters(count: number) {
    this.#characters += count
    if (this.#characters > MAX_TEXT) throw tooLarge(this.#label, MAX_TEXT, "characters")
  }
}
