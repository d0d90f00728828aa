// The pieces in which texts, reasoning and tool inputs arrive, gathered until each ends. An event out of order throws.

export class Fragments {
  readonly #kind: string
  readonly #open = new Map<string, Array<string>>()

  constructor(kind: "text" | "reasoning" | "tool input") {
    this.#kind = kind
  }

  start(id: string) {
    if (this.#open.has(id)) throw new Error(`Duplicate ${this.#kind} start: ${id}`)
    this.#open.set(id, [])
  }

  append(id: string, delta: string) {
    this.#pieces(id, "delta").push(delta)
  }

  /** Gives the whole text. */
  end(id: string) {
    const text = this.#pieces(id, "end").join("")
    this.#open.delete(id)
    return text
  }

  /** In the order in which they were started. */
  open() {
    return [...this.#open.keys()]
  }

  #pieces(id: string, event: "delta" | "end") {
    const pieces = this.#open.get(id)
    if (!pieces) throw new Error(`${this.#kind} ${event} before start: ${id}`)
    return pieces
  }
}
