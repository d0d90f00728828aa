/** Which part of a growing text is still fading in. One timer runs for each arriving chunk, not for each word. */

const REVEAL_MS = 220
const STAGGER_MS = 12
const MAX_STAGGER_MS = 120
const MAX_FADES = 16

export interface Piece {
  id: number
  text: string
  /** When its fade starts. The settled text has none. */
  delay?: number
}

interface Batch {
  segments: Piece[]
  ready: boolean
  timer: ReturnType<typeof setTimeout>
}

export class WordReveal {
  /** The settled text, then the fading segments. */
  pieces = $state.raw<Piece[]>([])
  #settled = ""
  #seen = ""
  #batches: Batch[] = []
  #lastID = 0

  /** Fades in what was appended. A text that was rewritten shows at once. */
  reveal(text: string): void {
    if (!text.startsWith(this.#seen)) this.settle(text)
    if (text === this.#seen) return
    const added = text.slice(this.#seen.length)
    const words = cutIntoSegments(added)
    const segments: Piece[] = takeFadeRoom(words.length)
      ? words.map((word, index) => ({ id: ++this.#lastID, text: word, delay: index * STAGGER_MS }))
      : [{ id: ++this.#lastID, text: added }]
    const duration = REVEAL_MS + (segments.length - 1) * STAGGER_MS
    const batch: Batch = { segments, ready: false, timer: setTimeout(() => this.#finish(batch), duration) }
    this.#seen = text
    this.#batches.push(batch)
    this.#publish()
  }

  settle(text: string): void {
    this.stop()
    this.#batches = []
    this.#settled = text
    this.#seen = text
    this.#publish()
  }

  stop(): void {
    for (const batch of this.#batches) clearTimeout(batch.timer)
  }

  #finish(batch: Batch): void {
    batch.ready = true
    // A short batch behind a long one waits for it, so that the text settles in order.
    while (this.#batches[0]?.ready) {
      for (const segment of this.#batches[0].segments) this.#settled += segment.text
      this.#batches.shift()
    }
    this.#publish()
  }

  #publish(): void {
    this.pieces = [{ id: 0, text: this.#settled }, ...this.#batches.flatMap((batch) => batch.segments)]
  }
}

/** When each fade on the page ends. */
let fadeEnds: number[] = []

/**
 * Every fading word is a blurred layer of its own. A very fast answer would make hundreds, and without a graphics card
 * they hold up typing for seconds, so words beyond a few at a time show at once.
 */
function takeFadeRoom(count: number): boolean {
  const now = performance.now()
  fadeEnds = fadeEnds.filter((end) => end > now)
  if (fadeEnds.length + count > MAX_FADES) return false
  for (let index = 0; index < count; index++) fadeEnds.push(now + REVEAL_MS + index * STAGGER_MS)
  return true
}

/** Words with the blanks after them. Those past the largest stagger fade together, so they share one element. */
function cutIntoSegments(text: string): string[] {
  const words = text.match(/\S+\s*|\s+/g) ?? []
  const staggered = MAX_STAGGER_MS / STAGGER_MS
  return words.length > staggered ? [...words.slice(0, staggered), words.slice(staggered).join("")] : words
}
