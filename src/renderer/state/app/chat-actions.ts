// Renaming and deleting listed chats. Failures reach the caller, whose dialog shows them.
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../desktop-api.ts"
import type { AppParts } from "./app-parts.ts"

export async function renameChat({ overview }: AppParts, chat: SessionRef, title: string) {
  if (!overview.findChat(chat) || !title.trim()) return
  await desktopApi.renameChat(chat, title.trim())
  await overview.refresh()
}

export async function deleteChat(app: AppParts, chat: SessionRef) {
  const { overview, presentation, session, navigation, isOpen } = app
  if (!overview.findChat(chat)) return
  if (!(await desktopApi.deleteChat(chat))) throw new Error("Сервер не подтвердил удаление чата")
  presentation.clear(chat)
  session.forgetQueue(chat)
  overview.unpinChat(chat)
  if (isOpen(chat)) navigation.newChat()
  await overview.refresh()
}

/** Every chat of the current project's agent server that is not running, and with them the pins. */
export async function deleteAllData({ overview, selection, session, navigation }: AppParts) {
  try {
    const deletion = await desktopApi.deleteIdleChats(selection.workspace)
    overview.forgetPinsAndHidden()
    return deletion
  } finally {
    await overview.refresh()
    const { sessionID } = session
    if (sessionID && !overview.findChat({ workspace: selection.workspace, sessionID })) navigation.newChat()
  }
}
