/** What the blocks of a message ask of the chat screen. */
import type { PermissionReply } from "../../../bridge/records/chat.ts"

export interface ImageReference {
  url: string
  mime: string
  filename: string
}

export type OpenFile = (path: string) => void
export type OpenImage = (image: ImageReference) => void
export type ReplyToPermission = (requestID: string, reply: PermissionReply) => void
