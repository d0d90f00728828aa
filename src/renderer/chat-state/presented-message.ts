// A message as the transcript gets it: the host's record with what only the page knows. Messages and blocks are
// replaced, never changed, so a screen may memoise by object.
import type { ChatBlock, ChatMessage, RunStatus, SubtaskReference, ToolBlock } from "../../bridge/records/chat.ts"

export interface PresentedMessage extends Omit<ChatMessage, "blocks"> {
  blocks: PresentedBlock[]
  /** Still being produced. */
  pending?: boolean
  /** Restored in mid-answer: the text it had then shows at once, only later text is animated. */
  streamingTextSettled?: boolean
  /** The key of the transcript row, where it has one beside `id`. It survives the arrival of the server's copy. */
  renderKey?: string
  /** "local": made by the page. "admitted": a prompt that the host accepted and no history holds yet. */
  source?: "local" | "admitted"
  /** A local prompt whose send has failed. */
  unsent?: boolean
}

export type PresentedBlock = Exclude<ChatBlock, ToolBlock> | PresentedToolBlock

export interface PresentedToolBlock extends ToolBlock {
  subtask?: PresentedSubtask
}

export interface PresentedSubtask extends SubtaskReference {
  status?: RunStatus
  /** The blocks of the sub-agent's answers. */
  activity?: PresentedBlock[]
}
