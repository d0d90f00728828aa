/** What the owner of a draft hands to the composer. The composer keeps no draft: it reports every change. */
import type { AccountModel } from "../../../bridge/records/account.ts"
import type { AgentInfo, ContextUsage, PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { OpenImage } from "../blocks/callbacks.ts"
import type { QuestionAnswerState } from "./question/question-answer-state.svelte.ts"

/** The model and the agent of the next prompt. */
export interface RunChoiceProps {
  models?: readonly AccountModel[]
  modelID?: string
  reasoningEffort?: string
  modelsLoading?: boolean
  modelsError?: string
  agents?: readonly AgentInfo[]
  agentID?: string
  agentsLoading?: boolean
  agentsError?: string
  selectModel?: (modelID: string) => void
  selectReasoningEffort?: (effort: string) => void
  selectAgent?: (agentID: string) => void
}

export interface ComposerProps extends RunChoiceProps {
  prompt?: string
  attachments?: readonly PromptAttachment[]
  stagedDocuments?: readonly StagedDocument[]
  /** By `attachmentKey`. */
  browserAnnotationTexts?: ReadonlyMap<string, string>
  fileContexts?: readonly { path: string }[]
  running?: boolean
  placeholder?: string
  workspace?: WorkspaceTarget
  contextUsage?: ContextUsage
  canSummarizeContext?: boolean
  summarizingContext?: boolean
  /** A new value other than 0 asks for the focus. */
  focusRequest?: number
  /** While it has an active question the input holds the answer, and the draft waits out of sight. */
  questionAnswer?: QuestionAnswerState
  setPrompt?: (prompt: string) => void
  setAttachments?: (attachments: PromptAttachment[]) => void
  setStagedDocuments?: (documents: StagedDocument[]) => void
  removeFileContext?: (path: string) => void
  openImage?: OpenImage
  /** Sends the draft, or queues it during a run. */
  submit?: () => void
  steer?: () => void
  stopRun?: () => void
  summarizeContext?: () => void
}

/** The menus of which at most one is open at a time. */
export type ComposerMenu = "project" | "model" | "agent" | "approval"
