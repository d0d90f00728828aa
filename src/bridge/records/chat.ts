// The chat model that the page renders, and the requests it makes of the agent. An optional field is left out when it
// has no value; times are milliseconds since the epoch.
import type { SessionRef, WorkspaceTarget } from "./workspace.ts"

/** One entry of a chat list. */
export interface ChatInfo {
  id: string
  sessionID: string
  workspace: WorkspaceTarget
  title: string
  /** The label of `activityAt`, such as "вчера"; empty when there is none. */
  time: string
  /** 0 when unknown. */
  activityAt: number
  project: string
  directory: string
  model?: ChatModel
  agentID?: string
}

export interface ChatModel {
  id: string
  providerID: string
  variant?: string
}

export interface ChatProject {
  name: string
  workspace: WorkspaceTarget
  directory: string
  /** Local projects: the other directories in which chats of this project live. */
  worktrees?: string[]
  /** SSH projects: the first overview has not arrived yet. */
  overviewLoading?: true
}

export interface ChatOverview {
  chats: ChatInfo[]
  projects: ChatProject[]
}

export type ChatRole = "user" | "assistant"

export interface ChatMessage {
  id: string
  /** The first text part that a person or the model wrote. */
  partID?: string
  role: ChatRole
  /** The assistant finished, for whatever reason. */
  completed?: true
  failed?: true
  text: string
  blocks: ChatBlock[]
  time?: number
  agent?: string
}

export interface MessagePage {
  messages: ChatMessage[]
  /** Asks for the next older page; absent on the last. */
  nextCursor?: string
  /** The user has taken the chat back to before this message. The server keeps it and later ones until work goes on. */
  revertMessageID?: string
}

export interface TextBlock {
  id: string
  type: "text"
  text: string
  synthetic?: true
  compactionContinuation?: true
}

export interface ImageBlock {
  id: string
  type: "image"
  url: string
  mime: string
  filename: string
}

/** An attachment that is no image. */
export interface FileBlock {
  id: string
  type: "file"
  url: string
  mime: string
  filename: string
}

export interface ReasoningBlock {
  id: string
  type: "reasoning"
  text: string
  running: boolean
  /** A duration such as "3s"; empty while running. */
  time: string
}

export interface CompactionBlock {
  id: string
  type: "compaction"
  auto: boolean
  overflow: boolean
  status: "running" | "completed" | "error"
  summary: string
}

export type ToolStatus = "pending" | "running" | "completed" | "error"

export interface ToolBlock {
  id: string
  type: "tool"
  callID?: string
  name: string
  title: string
  status: ToolStatus
  /** JSON text, or empty. */
  input: string
  /** The tool's output, or its error. */
  output: string
  /** JSON text, or empty. */
  metadata: string
  /** A duration such as "3s"; empty while running. */
  time: string
  /** Only while pending or running. */
  startedAt?: number
  subtask?: SubtaskReference
  browserTarget?: BrowserTarget
}

export interface SubtaskReference {
  sessionID: string
  parentSessionID?: string
  background: boolean
}

export interface DocumentBlock {
  id: string
  type: "document"
  filename: string
  /** As in `StagedDocument`. */
  path: string
}

/** Why an answer ends where it does. */
export interface NoticeBlock {
  id: string
  type: "notice"
  title: string
  text: string
}

/** The notice that the account has no balance left. */
export interface BillingBlock {
  id: string
  type: "billing"
  message: string
}

export type ChatBlock =
  | TextBlock
  | ImageBlock
  | FileBlock
  | ReasoningBlock
  | CompactionBlock
  | ToolBlock
  | DocumentBlock
  | NoticeBlock
  | BillingBlock

/** What the in-app browser opens for a tool call. */
export type BrowserTarget =
  | { kind: "project" }
  | { kind: "url"; url: string; source: "agent" | "manual" | "verified" }
  | { kind: "static-file"; filePath: string; source: "agent" | "detected" }

export interface ModelRef {
  providerID: string
  modelID: string
}

/** How full the model's context window is, in tokens, by one assistant message. */
export interface ContextUsage {
  messageID: string
  model: ModelRef
  size: number
  input: number
  cache: { read: number; write: number }
  used: number
  cost?: { amount: number; currency: "USD" }
}

export type RunStatus = "busy" | "idle" | "retry"

export type SettableApprovalMode = "ask" | "approve" | "full"

/** "custom" is only ever read back: the project's rules match no preset. */
export type ApprovalMode = SettableApprovalMode | "custom"

export interface ApprovalModeRequest {
  workspace: WorkspaceTarget
  mode: SettableApprovalMode
}

export interface ApprovalModeChange {
  requested: SettableApprovalMode
  mode: SettableApprovalMode
}

export interface AgentInfo {
  id: string
  /** Absent when that is the id. Two agents may have the same. */
  name?: string
  description?: string
}

export interface SkillInfo {
  name: string
  description?: string
  location: string
  content: string
}

export interface VcsFileDiff {
  file: string
  additions: number
  deletions: number
  patch?: string
  status?: "added" | "deleted" | "modified"
}

/** The tool call that waits for an answer. */
export interface ToolCallRef {
  messageID: string
  callID: string
}

export interface QuestionOption {
  label: string
  description: string
}

export interface Question {
  question: string
  header: string
  options: QuestionOption[]
  multiple?: boolean
  custom?: boolean
}

export interface QuestionRequest {
  id: string
  sessionID: string
  questions: Question[]
  tool?: ToolCallRef
}

export interface PermissionRequest {
  id: string
  sessionID: string
  permission: string
  patterns: string[]
  metadata: Record<string, unknown>
  always: string[]
  tool?: ToolCallRef
}

export interface PermissionReply {
  reply: "once" | "always" | "reject"
  message?: string
}

export interface PromptAttachment {
  name: string
  mime: string
  /** A base64 data URL of that `mime`. */
  dataUrl: string
  /** The decoded size in bytes. */
  size: number
}

/** A document stored in the project earlier; `path` is project-relative, under ".zodezidez/documents/". */
export interface StagedDocument {
  name: string
  path: string
}

export interface PromptRequest {
  workspace: WorkspaceTarget
  /** Without one, a new chat is made. */
  sessionID?: string
  /** The id that the user's message gets; begins with "msg". */
  messageID: string
  prompt: string
  attachments?: PromptAttachment[]
  stagedDocuments?: StagedDocument[]
  title?: string
  modelID: string
  providerID: string
  reasoningEffort?: string
  agentID?: string
  /** Comes back in "assistant-start", and names the run to "agent:abort". */
  clientRunID?: string
}

export interface TakenPrompt {
  sessionID: string
  /** The run was stopped before the agent heard of it. The prompt is in the chat, and no event of a run follows. */
  isStopped?: true
}

/** The name that the page gave the run when it started it. A new chat may have no session yet. */
export type RunRequest = SessionRef & { clientRunID?: string }

export type MessagePageRequest = SessionRef & { before?: string }
export type SummarizeRequest = SessionRef & ModelRef & { contextWindow?: number }
export type MessageRequest = SessionRef & { messageID: string }
export type RevertRequest = MessageRequest & { partID?: string }
export interface RevertResult {
  revertMessageID: string
  /** For the user: which files may still hold the model's changes. */
  warning?: string
}
export type QuestionRejection = SessionRef & { requestID: string }
/** One list of chosen labels for each question. */
export type QuestionAnswer = QuestionRejection & { answers: string[][] }
export type PermissionAnswer = SessionRef & { requestID: string; reply: PermissionReply }

export interface IdleChatsDeletion {
  deleted: number
  retained: number
}
