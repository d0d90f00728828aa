/** Which blocks of a message are shown, and how runs of tool calls and thoughts fold into one line each. */
import type { ReasoningBlock, ToolBlock } from "../../../bridge/records/chat.ts"
import type { PresentedBlock } from "../../chat-state/presented-message.ts"
import { hasVisibleText } from "../../render/markdown/display-text.ts"
import { type SummaryBlock, summarizeRun } from "./summary-blocks.ts"

export type {
  CheckActionSummaryBlock,
  FileActionSummaryBlock,
  ReasoningSummaryBlock,
  ToolActionSummaryBlock,
} from "./summary-blocks.ts"

export type DisplayBlock = PresentedBlock | SummaryBlock

export function isVisibleBlock(block: PresentedBlock): boolean {
  if (block.type === "text") return (!block.synthetic || !!block.compactionContinuation) && hasVisibleText(block.text)
  if (block.type === "reasoning") return hasVisibleText(block.text)
  // The plan panel shows the agent's list.
  return block.type !== "tool" || block.name !== "todowrite"
}

/** Takes the visible blocks of one message. Reasoning travels with the calls of its run. */
export function groupMessageBlocks(blocks: readonly PresentedBlock[]): DisplayBlock[] {
  const grouped: DisplayBlock[] = []
  let calls: ToolBlock[] = []
  let thoughts: ReasoningBlock[] = []

  function flush() {
    const summary = summarizeRun(calls, thoughts)
    if (summary) grouped.push(summary)
    calls = []
    thoughts = []
  }

  for (const block of blocks) {
    if (block.type === "tool" && block.name === "todowrite") continue
    if (block.type === "reasoning") thoughts.push(block)
    else if (block.type === "tool" && block.name !== "question" && !block.subtask) calls.push(block)
    else {
      flush()
      grouped.push(block)
    }
  }
  flush()
  return grouped
}

/** With `among`, only a call that is one of those blocks counts. */
export function blockCarriesToolCall(
  block: DisplayBlock,
  callID: string | undefined,
  among?: readonly PresentedBlock[],
): boolean {
  if (!callID) return false
  const isCall = (tool: ToolBlock) => tool.callID === callID && (among?.includes(tool) ?? true)
  return block.type === "tool" ? isCall(block) : "tools" in block && block.tools.some(isCall)
}
