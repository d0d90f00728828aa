// Renaming and deleting listed chats. Failures reach the caller, whose dialog shows them.
import { type SessionRef, sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { chatsInUse, endUse } from "../../chat-state/shown-chats.ts"
import { desktopApi } from "../desktop-api.ts"
import type { AppParts } from "./app-parts.ts"

export async function renameChat({ overview }: AppParts, chat: SessionRef, title: string) {
  if (!overview.findChat(chat) || !title.trim()) return
  await desktopApi.renameChat(chat, title.trim())
  await overview.refresh()
}

/** For a chat that is gone, whoever has deleted it. */
export function forgetChat({ overview, presentation }: AppParts, chat: SessionRef) {
  endUse(chat)
  presentation.clear(chat)
  overview.unpinChat(chat)
}

export async function deleteChat(app: AppParts, chat: SessionRef) {
  if (!app.overview.findChat(chat)) return
  if (!(await desktopApi.deleteChat(chat))) throw new Error("Сервер не подтвердил удаление чата")
  forgetChat(app, chat)
  await app.overview.refresh()
}

const haveOneServer = (left: WorkspaceTarget, right: WorkspaceTarget) =>
  (left.kind === "local" && right.kind === "local") || sameWorkspace(left, right)

/** Every chat of the current project's agent server that is not running, and with them the pins. */
export async function deleteAllData(app: AppParts) {
  const { overview, selection } = app
  const { workspace } = selection
  try {
    const deletion = await desktopApi.deleteIdleChats(workspace)
    overview.forgetPinsAndHidden()
    return deletion
  } finally {
    await overview.refresh()
    for (const chat of chatsInUse()) {
      if (haveOneServer(chat.workspace, workspace) && !overview.findChat(chat)) forgetChat(app, chat)
    }
  }
}
