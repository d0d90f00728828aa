// Joining the text of a history snapshot with streamed text, so that every word shows once.
import type { ReasoningBlock, TextBlock } from "../../../bridge/records/chat.ts"
import type { PresentedBlock } from "../presented-message.ts"

export type StreamedBlock = TextBlock | ReasoningBlock

export const isStreamed = (block: PresentedBlock | undefined): block is StreamedBlock =>
  block?.type === "text" || block?.type === "reasoning"

/** What `live` adds to `history`: nothing when the snapshot is ahead, else all but the beginning they share. */
function nonOverlappingTail(history: string, live: string) {
  if (history.startsWith(live)) return ""
  for (let length = Math.min(history.length, live.length); length > 0; length--) {
    if (history.startsWith(live.slice(0, length), history.length - length)) return live.slice(length)
  }
  return live
}

export function appendLiveText(history: PresentedBlock, live: Pick<StreamedBlock, "type" | "text">): PresentedBlock {
  if (!isStreamed(history) || history.type !== live.type) return history
  const text = history.text + nonOverlappingTail(history.text, live.text)
  return history.type === "reasoning" ? { ...history, text, running: true } : { ...history, text }
}

export const prependHistoryText = (history: PresentedBlock, live: PresentedBlock): PresentedBlock =>
  isStreamed(history) && isStreamed(live) && history.type === live.type
    ? { ...live, text: history.text + live.text }
    : live
