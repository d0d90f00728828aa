// Reads a chat's history from its newest message back to whatever is looked for, which may lie many pages away.
import type { MessagePage } from "../../../bridge/records/chat.ts"
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"

/** All pages that it took, as one. */
export async function readBack(
  chat: SessionRef,
  isFarEnough: (messages: MessagePage["messages"]) => boolean,
): Promise<MessagePage> {
  let read = await desktopApi.listMessages(chat)
  while (read.nextCursor && !isFarEnough(read.messages)) {
    const older = await desktopApi.listMessages(chat, read.nextCursor)
    read = { ...older, messages: [...older.messages, ...read.messages] }
  }
  return read
}
