// The properties of `ChatView`. An absent callback takes its feature away.
import type { ContextUsage, PermissionRequest, QuestionRequest } from "../../../bridge/records/chat.ts"
import type { PresentedMessage } from "../../chat-state/presented-message.ts"
import type { PromptContent } from "../../chat-state/run/prompt.ts"
import type { EditMode } from "../../chat-state/session/edit-message.ts"
import type { OpenFile, OpenImage, ReplyToPermission } from "../blocks/callbacks.ts"
import type { ModelChoices } from "./model-choices.ts"

/** The model choices and the context usage are for the message editor. */
export interface ChatViewProps extends Partial<ModelChoices> {
  messages?: readonly PresentedMessage[]
  title?: string
  /** Pixels kept free at the sides of the title bar, for the window's buttons. */
  headerInsetLeft?: number
  headerInsetRight?: number
  sessionID?: string
  /** The view goes back to its end when this changes. */
  sessionKey?: string
  opening?: boolean
  running?: boolean
  reverting?: boolean
  awaitingPermission?: boolean
  awaitingInteraction?: boolean
  pendingQuestions?: readonly QuestionRequest[]
  pendingPermissions?: readonly PermissionRequest[]
  replyingPermissionIDs?: readonly string[]
  canRevert?: boolean
  canResumeTask?: boolean
  hasOlderMessages?: boolean
  loadingOlderMessages?: boolean
  contextUsage?: ContextUsage
  searchScope?: "main" | "side"
  /** This and the next answer whether they did their work, and have reported the reason when not. */
  revertLastTurn?: (messageID: string) => Promise<boolean>
  editMessage?: (messageID: string, content: PromptContent, mode: EditMode) => Promise<boolean>
  /** Whether a sent message is being rewritten. */
  onRewriting?: (rewriting: boolean) => void
  loadOlderMessages?: () => Promise<unknown>
  resumeTask?: () => void
  replyToPermission?: ReplyToPermission
  openFile?: OpenFile
  openImage?: OpenImage
  openLink?: (url: string) => void
}
