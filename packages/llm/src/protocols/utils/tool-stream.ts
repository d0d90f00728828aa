// Puts together the tool calls of one answer whose arguments arrive as pieces of JSON text. Every operation gives the
// events to emit.
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import type { LLMEvent } from "../../schema/events.ts"
import { defined, eventError, parseToolInput } from "../shared.ts"

export interface PendingTool {
  readonly id: string
  readonly name: string
  readonly input?: string | undefined
  readonly providerExecuted?: boolean | undefined
  readonly providerMetadata?: ProviderMetadata | undefined
}

interface Delta {
  readonly id?: string | null | undefined
  readonly name?: string | null | undefined
  readonly text: string
  readonly providerMetadata?: ProviderMetadata | undefined
}

/** The key is the provider's: the index of a call or block, or the id of an item. */
export class ToolStream<Key extends string | number> {
  readonly #tools = new Map<Key, PendingTool>()
  readonly #route: string
  readonly #missing: string

  /** `missing` is the message for a delta that belongs to no call. */
  constructor(route: string, missing: string) {
    this.#route = route
    this.#missing = missing
  }

  has(key: Key) {
    return this.#tools.has(key)
  }

  start(key: Key, tool: PendingTool): Array<LLMEvent> {
    this.#tools.set(key, tool)
    const { id, name, providerMetadata } = tool
    return [defined({ type: "tool-input-start", id, name, providerMetadata })]
  }

  appendOrStart(key: Key, delta: Delta): Array<LLMEvent> {
    const known = this.#tools.get(key)
    // Some providers repeat the id and the name as empty texts.
    const id = delta.id || known?.id
    const name = delta.name || known?.name
    if (!id || !name) throw eventError(this.#route, this.#missing)
    const providerMetadata = delta.providerMetadata ?? known?.providerMetadata
    const started = this.start(key, { ...known, id, name, providerMetadata })
    return [...(known ? [] : started), ...this.appendExisting(key, delta.text)]
  }

  appendExisting(key: Key, text: string): Array<LLMEvent> {
    const tool = this.#tools.get(key)
    if (!tool) throw eventError(this.#route, this.#missing)
    if (!text) return []
    this.#tools.set(key, { ...tool, input: (tool.input ?? "") + text })
    return [{ type: "tool-input-delta", id: tool.id, name: tool.name, text }]
  }

  /** A text given here takes the place of the streamed one. */
  finish(key: Key, text?: string): Array<LLMEvent> {
    const tool = this.#tools.get(key)
    if (!tool) return []
    this.#tools.delete(key)
    const { id, name, providerMetadata } = tool
    const input = parseToolInput(this.#route, name, text ?? tool.input ?? "")
    const providerExecuted = tool.providerExecuted || undefined
    return [
      defined({ type: "tool-input-end", id, name, providerMetadata }),
      defined({ type: "tool-call", id, name, input, providerExecuted, providerMetadata }),
    ]
  }

  /** Indexes in ascending order, ids in the order of their arrival. */
  finishAll(): Array<LLMEvent> {
    const keys = [...this.#tools.keys()].sort((a, b) => (typeof a === "number" && typeof b === "number" ? a - b : 0))
    return keys.flatMap((key) => this.finish(key))
  }
}
