// The body of every identifier: 12 hexadecimal digits that hold the time of creation, then 14 random characters.
// Prefixes are put in front by the types that use it.

const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
const randomLength = 14

// The time field keeps 48 bits of milliseconds × 4096 + counter, so it wraps every 2^36 ms (about 795 days).
const wrap = 2 ** 36
const field = 2 ** 48

const random = () => {
  let text = ""
  for (const byte of crypto.getRandomValues(new Uint8Array(randomLength))) text += alphabet[byte % alphabet.length]
  return text
}

/** A maker of bodies with a counter of its own: bodies of one maker and one millisecond sort as they were made. */
export const generator = () => {
  let last = 0
  let counter = 0
  return (descending: boolean, timestamp?: number) => {
    const now = timestamp ?? Date.now()
    if (now !== last) {
      last = now
      counter = 0
    }
    counter++
    const time = ((now % wrap) * 4096 + counter) % field
    const digits = descending ? field - 1 - time : time
    return digits.toString(16).padStart(12, "0") + random()
  }
}

export const create = generator()
export const ascending = () => create(false)
export const descending = () => create(true)
