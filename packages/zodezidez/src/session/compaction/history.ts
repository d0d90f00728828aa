// What a compaction does with a history: what was summed up before, what is summed up now, and which recent messages stay
// word for word.
import type * as Config from "@zodezidez/core/v1/config/config"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import type * as Provider from "../../provider/provider.ts"
import { compactionOf, isPrompt, isSummary } from "../message/history.ts"
import { usable } from "../overflow.ts"

type Message = SessionV1.WithParts
type History = ReadonlyArray<Message>

export const DEFAULT_TAIL_TURNS = 2
export const MIN_PRESERVE_RECENT_TOKENS = 2000
export const MAX_PRESERVE_RECENT_TOKENS = 8000

export const summaryText = ({ parts }: Message): string | undefined =>
  parts.flatMap((part) => (part.type === "text" && part.text.trim() ? [part.text.trim()] : [])).join("\n\n") ||
  undefined

/** Compactions that ended well: where the request and its summary stand, oldest first. */
export const completedCompactions = (messages: History) => {
  const requests = new Map(
    messages.flatMap((message, index) =>
      message.info.role === "user" && compactionOf(message) ? [[message.info.id, index] as const] : [],
    ),
  )
  return messages.flatMap((message, assistantIndex) => {
    const userIndex = isSummary(message.info) ? requests.get(message.info.parentID) : undefined
    return userIndex === undefined ? [] : [{ userIndex, assistantIndex, summary: summaryText(message) }]
  })
}

/** A prompt with everything up to the next one, as indexes; `end` is no longer part of it. */
export interface Turn {
  readonly start: number
  readonly end: number
}

export const turns = (messages: History): ReadonlyArray<Turn> => {
  const starts = messages.flatMap((message, index) => (isPrompt(message) ? [index] : []))
  return starts.map((start, index) => ({ start, end: starts[index + 1] ?? messages.length }))
}

/** The tokens that may be kept word for word. */
export const preserveRecentBudget = (cfg: Pick<Config.Info, "compaction">, model: Provider.Model): number =>
  cfg.compaction?.preserve_recent_tokens ??
  Math.min(MAX_PRESERVE_RECENT_TOKENS, Math.max(MIN_PRESERVE_RECENT_TOKENS, Math.floor(usable({ cfg, model }) * 0.25)))

type Estimate = (messages: History) => Effect.Effect<number>

/** The first message after a turn's prompt from which the rest of the turn fits. */
export const splitTurn = Effect.fnUntraced(function* (
  messages: History,
  { start, end }: Turn,
  budget: number,
  estimate: Estimate,
) {
  if (budget <= 0) return undefined
  // The later the start, the less there is of the turn.
  let [low, high] = [start + 1, end]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if ((yield* estimate(messages.slice(middle, end))) <= budget) high = middle
    else low = middle + 1
  }
  return low < end ? low : undefined
})

export interface Selection {
  /** To be summed up. */
  readonly head: History
  /** The first message that is kept. */
  readonly tail_start_id?: SessionV1.MessageID
}

/** Keeps the newest turns that fit into the budget, and as much as fits of the one before them. */
export const select = Effect.fn("SessionCompaction.select")(function* (
  messages: History,
  cfg: Pick<Config.Info, "compaction">,
  model: Provider.Model,
  estimate: Estimate,
): Effect.fn.Return<Selection> {
  const limit = cfg.compaction?.tail_turns ?? DEFAULT_TAIL_TURNS
  const budget = preserveRecentBudget(cfg, model)
  let total = 0
  let start: number | undefined
  for (const turn of limit > 0 ? turns(messages).slice(-limit).reverse() : []) {
    const size = yield* estimate(messages.slice(turn.start, turn.end))
    if (total + size > budget) {
      start = (yield* splitTurn(messages, turn, budget - total, estimate)) ?? start
      if (start === undefined) yield* Effect.logInfo("tail fallback", { budget, size, total })
      break
    }
    total += size
    start = turn.start
  }
  // Keeping everything would leave nothing to sum up.
  return start ? { head: messages.slice(0, start), tail_start_id: messages[start]!.info.id } : { head: messages }
})
