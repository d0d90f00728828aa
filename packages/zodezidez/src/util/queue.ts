// A first-in first-out queue whose readers wait for the next item.

export class AsyncQueue<T> implements AsyncIterable<T> {
  readonly #items: Array<T> = []
  readonly #readers = new Set<(item: T) => void>()
  readonly #capacity: number

  /** Beyond `capacity` the oldest unread item is dropped. */
  constructor(capacity = Number.POSITIVE_INFINITY) {
    this.#capacity = capacity
  }

  push(item: T) {
    const [reader] = this.#readers
    if (reader) reader(item)
    else if (this.#items.push(item) > this.#capacity) this.#items.shift()
  }

  /** A reader whose signal is aborted loses its place, so that no item is handed to nobody. */
  async next(signal?: AbortSignal): Promise<T> {
    signal?.throwIfAborted()
    if (this.#items.length > 0) return this.#items.shift() as T
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#readers.delete(reader)
        reject(signal?.reason)
      }
      const reader = (item: T) => {
        this.#readers.delete(reader)
        signal?.removeEventListener("abort", leave)
        resolve(item)
      }
      this.#readers.add(reader)
      signal?.addEventListener("abort", leave, { once: true })
    })
  }

  async *[Symbol.asyncIterator]() {
    while (true) yield await this.next()
  }
}
