// The reasoning items of a streamed Responses answer. Each summary of an item is a block of its own; all of them end
// with the item, because only then its encrypted content is final.
import type { Emit } from "../part-stream.ts"
import { itemTag, reasoningTag } from "./answer.ts"
import type { ItemOf } from "./wire.ts"

interface Active {
  readonly id: string
  readonly encrypted: string | null | undefined
  readonly summaries: Array<number>
}

export class ReasoningStream {
  readonly #emit: Emit
  readonly #byIndex = new Map<number, Active>()
  /** The item that was added last, until it is done. */
  #current: Active | undefined

  constructor(emit: Emit) {
    this.#emit = emit
  }

  added({ id, encrypted_content }: ItemOf<"reasoning">, index: number) {
    this.#current = { id, encrypted: encrypted_content, summaries: [] }
    this.#byIndex.set(index, this.#current)
    this.#begin(this.#current, 0)
  }

  summaryAdded(summary: number) {
    if (this.#current && summary > 0) this.#begin(this.#current, summary)
  }

  delta(summary: number, delta: string) {
    if (!this.#current) return
    const { id } = this.#current
    this.#emit({ type: "reasoning-delta", id: `${id}:${summary}`, delta, ...itemTag(id) })
  }

  done({ encrypted_content }: ItemOf<"reasoning">, index: number) {
    const item = this.#byIndex.get(index)
    if (!item) return
    for (const summary of item.summaries) {
      this.#emit({ type: "reasoning-end", id: `${item.id}:${summary}`, ...reasoningTag(item.id, encrypted_content) })
    }
    this.#byIndex.delete(index)
    if (this.#current === item) this.#current = undefined
  }

  #begin({ id, encrypted, summaries }: Active, summary: number) {
    summaries.push(summary)
    this.#emit({ type: "reasoning-start", id: `${id}:${summary}`, ...reasoningTag(id, encrypted) })
  }
}
