// Looks for one text in another. The host's search can take the product of their lengths, and no time-out stops it, so
// a long text is searched a window at a time.

const MAX_COMPARISONS = 100_000_000

const windowFor = (wanted: string) => Math.ceil(MAX_COMPARISONS / Math.max(1, wanted.length))

const clamp = (position: number, text: string) => Math.min(Math.max(Math.trunc(position), 0), text.length)

export const indexOf = (text: string, wanted: string, position = 0) => {
  const size = windowFor(wanted)
  if (text.length <= size) return text.indexOf(wanted, position)
  for (let start = clamp(position || 0, text); start + wanted.length <= text.length; start += size) {
    const found = text.slice(start, start + size + wanted.length).indexOf(wanted)
    if (found !== -1) return start + found
  }
  return -1
}

export const lastIndexOf = (text: string, wanted: string, position = Number.NaN) => {
  const size = windowFor(wanted)
  for (let last = Number.isNaN(position) ? text.length : clamp(position, text); last >= 0; last -= size) {
    const start = Math.max(0, last - size)
    const found = text.slice(start, last + wanted.length).lastIndexOf(wanted)
    if (found !== -1) return start + found
  }
  return -1
}

/** From left to right, without overlap. */
export function* occurrences(text: string, wanted: string) {
  for (let position = 0; position <= text.length; ) {
    const found = indexOf(text, wanted, position)
    if (found === -1) return
    yield found
    position = found + Math.max(1, wanted.length)
  }
}
