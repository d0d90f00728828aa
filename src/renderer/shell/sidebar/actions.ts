// What the user can do with projects and chats from the sidebar. Each operation reports its own failure.
import { reportingTo } from "../../chat/screen/project-actions.ts"
import type { AppController } from "../../state/app/app-controller.ts"
import type { WindowNavigation } from "../layout/window-navigation.svelte.ts"

/**
 * Derived from the function, so an operation added there is part of the type at once.
 */
export type SidebarActions = ReturnType<typeof sidebarActions>

export function sidebarActions(app: AppController, navigation: WindowNavigation) {
  const reported = reportingTo(app)

  // Projects are selected and added through the navigation, not the app, because it also moves the
  // focus to the message. The first three are not wrapped: a chat that fails to open is reported
  // by the navigation itself.
  return {
    openChat: navigation.openChat,
    newChat: navigation.newChat,
    newChatInProject: navigation.newChatInProject,
    selectProject: reported(navigation.selectProject),
    addProject: reported(navigation.addProject),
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
