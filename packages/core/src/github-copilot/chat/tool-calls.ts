// Puts the tool calls of a chat stream together from their pieces. The protocol doesn't say when a call is complete: it
// is as soon as its arguments are JSON.
import { InvalidResponseDataError } from "@ai-sdk/provider"
import { isParsableJson } from "@ai-sdk/provider-utils"
import type { Emit } from "../part-stream.ts"
import { opaqueTag } from "./answer.ts"
import type { ToolCallDelta } from "./wire.ts"

interface Call {
  readonly id: string
  readonly toolName: string
  input: string
  /** The first character of the input that is no blank. */
  opening?: string | undefined
  hasFinished: boolean
}

export class ToolCalls {
  readonly #emit: Emit
  readonly #byIndex = new Map<number, Call>()

  constructor(emit: Emit) {
    this.#emit = emit
  }

  read(delta: ToolCallDelta, opaque: string | undefined) {
    const known = this.#byIndex.get(delta.index)
    if (known?.hasFinished) return
    const call = known ?? this.#begin(delta)
    const piece = delta.function.arguments ?? ""
    call.input += piece
    call.opening ??= piece.trimStart()[0]
    if (known || piece) this.#emit({ type: "tool-input-delta", id: call.id, delta: piece })

    // A whole file may come in thousands of pieces: it is parsed only after those that could be its last.
    const mayBeWhole = call.opening !== "{" || piece.trimEnd().endsWith("}")
    if (mayBeWhole && isParsableJson(call.input)) this.#finish(call, opaque)
  }

  /** Hands on the calls that were cut short, as far as they came. */
  end() {
    for (const [, call] of [...this.#byIndex].sort(([a], [b]) => a - b)) {
      if (!call.hasFinished) this.#finish(call, undefined)
    }
  }

  #begin(delta: ToolCallDelta) {
    const required = (field: string, value: string | null | undefined) => {
      if (typeof value === "string") return value
      throw new InvalidResponseDataError({ data: delta, message: `Expected '${field}' to be a string.` })
    }
    const id = required("id", delta.id)
    const toolName = required("function.name", delta.function.name)
    const call: Call = { id, toolName, input: "", hasFinished: false }
    this.#byIndex.set(delta.index, call)
    this.#emit({ type: "tool-input-start", id, toolName })
    return call
  }

  #finish(call: Call, opaque: string | undefined) {
    const { id, toolName, input } = call
    call.hasFinished = true
    this.#emit({ type: "tool-input-end", id })
    this.#emit({ type: "tool-call", toolCallId: id, toolName, input, ...opaqueTag(opaque) })
  }
}
