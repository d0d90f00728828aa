// The properties of a transcript row, and of the two kinds of message that it draws.
import type { Snippet } from "svelte"
import type { PermissionRequest, QuestionRequest } from "../../../../bridge/records/chat.ts"
import type { OpenFile, OpenImage, ReplyToPermission } from "../../blocks/callbacks.ts"
import type { Row } from "./rows.ts"

interface MessageProps {
  message: Row
  searchQuery?: string
  openFile?: OpenFile
  openImage?: OpenImage
}

export interface UserMessageProps extends MessageProps {
  editable?: boolean
  requestEdit?: (message: Row) => void
}

export interface AssistantMessageProps extends MessageProps {
  sessionID?: string
  /** The row that the running agent writes to. */
  active?: boolean
  awaitingPermission?: boolean
  pendingPermissions?: readonly PermissionRequest[]
  replyingPermissionIDs?: readonly string[]
  replyToPermission?: ReplyToPermission
  /** Given to the row that offers the revert. */
  revertMessageID?: string
  reverting?: boolean
  requestRevert?: (messageID: string) => void
}

export interface ChatMessageRowProps extends UserMessageProps, AssistantMessageProps {
  searchTarget?: boolean
  pendingQuestions?: readonly QuestionRequest[]
  editing?: boolean
  editor?: Snippet
}
