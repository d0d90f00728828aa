// The reasoning items of one Responses answer. Each part of an item's summary is a block; when the server stores
// nothing, the last block stays open until the item is done, so that its end can carry the encrypted content.
import type { Events, Lifecycle } from "../utils/lifecycle.ts"

type Encrypted = string | null | undefined

interface ReasoningItem {
  readonly encryptedContent: Encrypted
  /** By summary index, the parts that are not closed yet. */
  readonly parts: Map<number, "active" | "can-conclude">
}

const bare = (itemId: string) => ({ openai: { itemId } })
const withContent = (itemId: string, content: Encrypted) => ({
  openai: { itemId, reasoningEncryptedContent: content ?? null },
})
const ascending = ({ parts }: ReasoningItem) => [...parts].sort(([a], [b]) => a - b)

export class ReasoningItems {
  readonly #items = new Map<string, ReasoningItem>()
  readonly #lifecycle: Lifecycle
  readonly #stored: boolean

  constructor(lifecycle: Lifecycle, stored: boolean) {
    this.#lifecycle = lifecycle
    this.#stored = stored
  }

  added(events: Events, id: string, encryptedContent?: Encrypted) {
    this.#lifecycle.reasoningStart(events, `${id}:0`, withContent(id, encryptedContent))
    this.#items.set(id, { encryptedContent, parts: new Map([[0, "active"]]) })
  }

  delta(events: Events, id: string, index: number | undefined, text: string) {
    const block = index !== undefined || this.#items.has(id) ? `${id}:${index ?? 0}` : id
    this.#lifecycle.reasoningDelta(events, block, text)
  }

  partAdded(events: Events, id: string, index: number) {
    if (index === 0) return this.#items.has(id) ? undefined : this.added(events, id)
    const item: ReasoningItem = this.#items.get(id) ?? { encryptedContent: undefined, parts: new Map() }
    this.#items.set(id, item)
    for (const [earlier, state] of ascending(item)) if (state === "can-conclude") this.#conclude(events, id, earlier)
    this.#lifecycle.reasoningStart(events, `${id}:${index}`, withContent(id, item.encryptedContent))
    item.parts.set(index, "active")
  }

  partDone(events: Events, id: string, index: number) {
    const item = this.#items.get(id)
    if (item && this.#stored) this.#conclude(events, id, index)
    else item?.parts.set(index, "can-conclude")
  }

  done(events: Events, id: string, encryptedContent: Encrypted) {
    const metadata = withContent(id, encryptedContent)
    const item = this.#items.get(id)
    this.#items.delete(id)
    // An item that was never announced still needs a block to carry its content.
    if (!item) this.#lifecycle.reasoningStart(events, id, metadata)
    const blocks = item ? ascending(item).map(([index]) => `${id}:${index}`) : [id]
    for (const block of blocks) this.#lifecycle.reasoningEnd(events, block, metadata)
  }

  #conclude(events: Events, id: string, index: number) {
    this.#lifecycle.reasoningEnd(events, `${id}:${index}`, bare(id))
    this.#items.get(id)?.parts.delete(index)
  }
}
