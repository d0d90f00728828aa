// What the host pushes on "agent:event": everything that happens while the agent works. Each event but "server" names
// the project it belongs to.
import type {
  ChatBlock,
  ChatRole,
  ContextUsage,
  MessagePage,
  PermissionRequest,
  QuestionRequest,
  RunStatus,
} from "./chat.ts"
import type { WorkspaceTarget } from "./workspace.ts"

/** The state of the local agent server. */
export type ServerRunEvent =
  | { type: "server"; status: "starting" }
  | { type: "server"; status: "ready"; url: string }
  | { type: "server"; status: "unavailable"; message: string }

/** The kinds of block that a delta may name. */
export type StreamedBlockType = "text" | "image" | "reasoning" | "compaction" | "tool"

export type ProjectRunEvent = { workspace: WorkspaceTarget } & (
  | { type: "event-stream-connected" }
  /** Of a changed chat it says where that is taken back to by now. */
  | { type: "session-overview-changed"; sessionID?: string; revertMessageID?: string }
  | { type: "session-deleted"; sessionID: string }
  | { type: "vcs-branch-updated"; branch?: string }
  | { type: "project-files-updated" }
  | { type: "instance-disposed" }
  /** By whomever, also for the other projects that share its folder. */
  | { type: "approval-mode-changed" }
  | { type: "assistant-start"; sessionID: string; clientRunID?: string }
  | { type: "session-status"; sessionID: string; status: RunStatus }
  | { type: "session-compacted"; sessionID: string }
  | { type: "question-asked"; sessionID: string; request: QuestionRequest }
  | { type: "question-resolved"; sessionID: string; requestID: string }
  | { type: "permission-asked"; sessionID: string; request: PermissionRequest }
  | { type: "permission-resolved"; sessionID: string; requestID: string }
  | {
      type: "message-role"
      sessionID: string
      messageID: string
      role: ChatRole
      agent?: string
      summary?: true
      parentID?: string
      completed?: true
      failed?: true
    }
  /** "stop": the user has ended the run, so nothing has failed. */
  | { type: "error"; sessionID?: string; message: string; status?: number; kind?: "billing" | "stop" }
  | {
      type: "assistant-delta"
      sessionID: string
      messageID?: string
      partID?: string
      partType?: StreamedBlockType
      delta: string
    }
  | { type: "message-part"; sessionID: string; messageID: string; block: ChatBlock }
  | { type: "message-part-removed"; sessionID: string; messageID: string; partID: string }
  | ({ type: "context-usage"; sessionID: string } & ContextUsage)
  | ({ type: "session-settled"; sessionID: string } & MessagePage)
  | { type: "session-settlement-failed"; sessionID: string }
)

export type RunEvent = ServerRunEvent | ProjectRunEvent

/** One kind of run event, such as `RunEventOf<"assistant-delta">`. */
export type RunEventOf<Type extends RunEvent["type"]> = Extract<RunEvent, { type: Type }>
