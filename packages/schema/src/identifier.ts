// The body of every identifier: 12 hexadecimal digits that hold the time of creation, then 14 random characters.
// Prefixes are put in front by the types that use it.

const alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
const randomLength = 14

// The time field keeps 48 bits of milliseconds × 4096 + counter, so it wraps every 2^36 ms (about 795 days).
const wrap = 2 ** 36
const field = 2 ** 48

// Asking for random bytes costs the same for many as for few.
const pool = new Uint8Array(randomLength * 128)
let used = pool.length

const random = () => {
  if (used === pool.length) {
    crypto.getRandomValues(pool)
    used = 0
  }
  let text = ""
  for (const end = used + randomLength; used < end; used++) text += alphabet[pool[used]! % alphabet.length]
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
