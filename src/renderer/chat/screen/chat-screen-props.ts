// The properties that the main layout gives the chat screen.
import type { SessionRef, WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { AppController } from "../../state/app/app-controller.ts"
import type { ListedProject } from "../../state/app/overview.svelte.ts"
import type { ChatPlacement, FocusChatRequest } from "../panel-layout/focus-chat-request.ts"

export interface ChatScreenProps {
  chat: AppController
  /** The right panel is open. */
  browserOpen?: boolean
  /** The bottom panel is open. */
  terminalOpen?: boolean
  /** The right panel's width as requested, and as it is drawn. Both are bound. */
  actionPanelWidth?: number
  visibleActionPanelWidth?: number
  headerInsetLeft?: number
  headerInsetRight?: number
  windowControlsVisible?: boolean
  sidebarOpen?: boolean
  sidebarWidth?: number
  resizingSidebar?: boolean
  projects?: ListedProject[]
  focusChatRequest?: FocusChatRequest
  requestChat?: (chat: SessionRef) => boolean
  onChatTabsChanged?: (placement: ChatPlacement, chats: SessionRef[]) => void
  /** By default the controller's own, after which the focus stays where it was. */
  selectProject?: (project: WorkspaceTarget) => unknown
  addProject?: () => Promise<void>
  addSshProject?: () => void
  openRightPanel?: () => void
  closeRightPanel?: () => void
  closeBottomPanel?: () => void
  collapseSidebar?: () => void
}
