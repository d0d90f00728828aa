// What the user can do with projects and chats from the sidebar. Each operation reports its own failure.
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { reportingTo } from "../../chat/screen/project-actions.ts"
import type { AppController } from "../../state/app/app-controller.ts"

export type SidebarActions = ReturnType<typeof sidebarActions>

export function sidebarActions(app: AppController, openChat: (chat: SessionRef) => void) {
  const reported = reportingTo(app)

  return {
    openChat,
    newChat: app.newChat,
    newChatInProject: app.newChatInProject,
    selectProject: reported(app.selectProject),
    addProject: reported(app.addProject),
    pinProject: reported(app.pinProject),
    unpinProject: reported(app.unpinProject),
    removeProject: reported(app.removeProject),
    restoreProject: reported(app.restoreProject),
    pinChat: reported(app.pinChat),
    unpinChat: reported(app.unpinChat),
    renameChat: reported(app.renameChat),
    deleteChat: reported(app.deleteChat),
  }
}
