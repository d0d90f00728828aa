// Reads a chat's history from its newest message back to whatever is looked for, which may lie many pages away.
import type { MessagePage } from "../../../bridge/records/chat.ts"
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"

// No turn has ten thousand messages. A server on a hostile host could name pages for ever.
const MAX_PAGES = 200

/** All pages that it took, as one. */
export async function readBack(chat: SessionRef, isFarEnough: (read: MessagePage) => boolean): Promise<MessagePage> {
  let read = await desktopApi.listMessages(chat)
  for (let pages = 1; read.nextCursor && !isFarEnough(read); pages++) {
    if (pages === MAX_PAGES) throw new Error("Сервер вернул слишком много сообщений")
    const older = await desktopApi.listMessages(chat, read.nextCursor)
    read = { ...older, messages: [...older.messages, ...read.messages] }
  }
  return read
}
