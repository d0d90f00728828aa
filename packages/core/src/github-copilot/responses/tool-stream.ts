// The tool items of a streamed Responses answer. They differ in when their call is known: that of a file search or an
// image when the item is added, that of the code interpreter when its code ends, the others when the item is done.
import type { Emit } from "../part-stream.ts"
import { hostedCall, hostedResult, toolCall, toolResult } from "./tool-items.ts"
import type { Item, ToolEvent } from "./wire.ts"

/**
 * `id` is the one that the parts carry: the `call_id` for a function and the item's id otherwise.
 * The container is kept because the event that ends the code doesn't bring it into the call.
 */
interface OpenCall {
  readonly id: string
  readonly containerId?: string
}

/**
 * Follows each open call by its output index, since the ids of an item may change between events.
 * A call opens in `added`, takes its input through `read` and is forgotten in `done`.
 */
export class ToolStream {
  readonly #emit: Emit
  readonly #webSearchToolName: string
  readonly #open = new Map<number, OpenCall>()

  constructor(emit: Emit, webSearchToolName: string) {
    this.#emit = emit
    this.#webSearchToolName = webSearchToolName
  }

  added(item: Item, index: number) {
    switch (item.type) {
      case "function_call":
        return this.#begin(index, { id: item.call_id }, item.name)
      case "web_search_call":
        return this.#begin(index, { id: item.id }, this.#webSearchToolName)
      case "computer_call":
        return this.#begin(index, { id: item.id }, "computer_use")
      case "code_interpreter_call":
        // The call has to be open first, because `#input` drops pieces that have no open call.
        this.#begin(index, { id: item.id, containerId: item.container_id }, "code_interpreter")
        // Opens the JSON but leaves the string of `code` unfinished. The deltas fill it, and
        // `#endCode` closes it with `"}`.
        return this.#input(index, `{"containerId":${JSON.stringify(item.container_id)},"code":"`)
      case "file_search_call":
      case "image_generation_call":
        return this.#call(item)
    }
  }

  /** Events of other kinds are ignored. */
  read(event: ToolEvent) {
    switch (event.type) {
      case "response.function_call_arguments.delta":
        return this.#input(event.output_index, event.delta ?? "")
      case "response.code_interpreter_call_code.delta":
        // Escapes the piece and strips the outer quotes, since it continues a string that is
        // already open. The piece `a"b` is written as `"a\"b"` and sent as `a\"b`.
        return this.#input(event.output_index, JSON.stringify(event.delta ?? "").slice(1, -1))
      case "response.code_interpreter_call_code.done":
        return this.#endCode(event.output_index, event.code)
      case "response.image_generation_call.partial_image":
        // Needs no open call: the result goes out under the id in the event, and the final image
        // follows when the item is done.
        return this.#emit(hostedResult(event.item_id, "image_generation", { result: event.partial_image_b64 }))
    }
  }

  done(item: Item, index: number) {
    // Comes first for every kind of item, so that a late delta for this index finds nothing and is
    // dropped.
    this.#open.delete(index)
    switch (item.type) {
      case "function_call":
      case "web_search_call":
      case "computer_call":
        // Has to repeat the id that `#begin` used, or the input that was started never ends.
        this.#emit({ type: "tool-input-end", id: item.type === "function_call" ? item.call_id : item.id })
        this.#call(item)
        break
      case "local_shell_call":
        this.#call(item)
        break
    }
    // Comes after the call, so a result never precedes it. Items that the caller runs have none.
    const result = toolResult(item, this.#webSearchToolName)
    if (result) this.#emit(result)
  }

  #begin(index: number, call: OpenCall, toolName: string) {
    this.#open.set(index, call)
    this.#emit({ type: "tool-input-start", id: call.id, toolName })
  }

  #input(index: number, delta: string) {
    const call = this.#open.get(index)
    if (call) this.#emit({ type: "tool-input-delta", id: call.id, delta })
  }

  /**
   * The pieces sent so far aren't collected: the call is built from the full code in the event.
   * The entry stays in the map until the item is done, and without one nothing is emitted.
   */
  #endCode(index: number, code: string) {
    const call = this.#open.get(index)
    if (!call) return
    this.#input(index, '"}')
    this.#emit({ type: "tool-input-end", id: call.id })
    this.#emit(hostedCall(call.id, "code_interpreter", JSON.stringify({ code, containerId: call.containerId })))
  }

  #call(item: Item) {
    const call = toolCall(item, this.#webSearchToolName)
    if (call) this.#emit(call)
  }
}
