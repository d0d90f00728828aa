// The messages of a session. Parts that plugins seldom look into are described by their type alone.

export interface UserMessage {
  id: string
  sessionID: string
  role: "user"
  time: { created: number }
  agent: string
  model: { providerID: string; modelID: string; variant?: string | undefined }
  /** Added to the system prompt. */
  system?: string | undefined
  /** Tools switched on or off for this prompt. */
  tools?: Record<string, boolean> | undefined
}

export interface AssistantMessage {
  id: string
  sessionID: string
  role: "assistant"
  time: { created: number; completed?: number | undefined }
  /** The user message that this answers. */
  parentID: string
  agent: string
  providerID: string
  modelID: string
  error?: { name: string; data: any } | undefined
}

export type Message = UserMessage | AssistantMessage

interface Stored {
  id: string
  sessionID: string
  messageID: string
}

export interface TextPart extends Stored {
  type: "text"
  text: string
  /** Added by the system, not typed by the user. */
  synthetic?: boolean | undefined
  metadata?: Record<string, any> | undefined
}

export interface FilePart extends Stored {
  type: "file"
  mime: string
  filename?: string | undefined
  url: string
}

export interface ToolPart extends Stored {
  type: "tool"
  callID: string
  tool: string
  state:
    | { status: "pending" | "running"; input: Record<string, any> }
    | { status: "completed"; input: Record<string, any>; output: string; title: string; metadata: Record<string, any> }
    | { status: "error"; input: Record<string, any>; error: string }
}

export interface OtherPart extends Stored {
  type: "agent" | "compaction" | "patch" | "reasoning" | "retry" | "snapshot" | "step-finish" | "step-start" | "subtask"
  [field: string]: any
}

export type Part = TextPart | FilePart | ToolPart | OtherPart

export interface MessageWithParts {
  info: Message
  parts: ReadonlyArray<Part>
}
