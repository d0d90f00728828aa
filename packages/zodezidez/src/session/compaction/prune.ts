// Chooses the tool outputs that a long session can do without.
import * as Token from "@zodezidez/core/util/token"
import type * as SessionV1 from "@zodezidez/schema/v1/session"

/** The newest outputs stay, up to so many tokens. */
export const PRUNE_PROTECT = 40_000
/** Less isn't worth giving up what the provider has cached. */
export const PRUNE_MINIMUM = 20_000
const PRUNE_PROTECTED_TOOLS = ["skill"]

type CompletedPart = SessionV1.ToolPart & { readonly state: SessionV1.ToolStateCompleted }

const isCompleted = (part: SessionV1.Part): part is CompletedPart =>
  part.type === "tool" && part.state.status === "completed" && !PRUNE_PROTECTED_TOOLS.includes(part.tool)

/** Tool outputs from the newest to the oldest, without the last two turns, up to where pruning or a summary ended. */
function* candidates(messages: ReadonlyArray<SessionV1.WithParts>) {
  let prompts = 0
  for (const { info, parts } of messages.toReversed()) {
    if (info.role === "user") prompts++
    if (prompts < 2) continue
    if (info.role === "assistant" && info.summary) return
    for (const part of parts.toReversed()) {
      if (!isCompleted(part)) continue
      if (part.state.time.compacted) return
      yield part
    }
  }
}

/** Takes the messages oldest first. `pruned` and `total` are tokens. */
export const prunable = (messages: ReadonlyArray<SessionV1.WithParts>) => {
  const parts: Array<CompletedPart> = []
  let total = 0
  let pruned = 0
  for (const part of candidates(messages)) {
    const size = Token.estimate(part.state.output)
    total += size
    if (total <= PRUNE_PROTECT) continue
    pruned += size
    parts.push(part)
  }
  return { parts: pruned > PRUNE_MINIMUM ? parts : [], pruned, total }
}
