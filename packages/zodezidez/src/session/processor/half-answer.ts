// Keeps what a broken attempt at an answer has brought until the next one brings words of its own. The model server may be
// gone, and then the half is all that the user gets.
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { Effect } from "effect"

const bringsWords = (event: LLMEvent) => {
  if (event.type === "text-delta" || event.type === "reasoning-delta") return event.text !== ""
  return event.type === "tool-input-start" || event.type === "tool-call"
}

export const make = <Input, E>(
  write: (event: LLMEvent, input: Input) => Effect.Effect<unknown, E>,
  discard: Effect.Effect<void>,
) => {
  /** What the attempt after a broken one has brought before its first words. */
  let held: Array<LLMEvent> | undefined

  return {
    /** An attempt has broken off. */
    brokeOff: () => {
      held = []
    },

    write: Effect.fnUntraced(function* (event: LLMEvent, input: Input) {
      if (held) {
        const isEnd = event.type === "step-finish"
        if (!isEnd && !bringsWords(event)) return void held.push(event)
        const before = held
        held = undefined
        // An answer without a word is no better than half of one.
        if (!isEnd) yield* discard
        yield* Effect.forEach(before, (each) => write(each, input), { discard: true })
      }
      yield* write(event, input)
    }),
  }
}
