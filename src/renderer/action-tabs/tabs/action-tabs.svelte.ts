// The tabs of one panel. It applies the pure transitions and does what follows from them: closed terminals are
// stopped, and the panel's owner hears of the last tab closing.
import { untrack } from "svelte"
import type { ChatInfo } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import * as edit from "./edit-tabs.ts"
import * as open from "./open-tabs.ts"
import { activeTabOf, type TabPatch, type TabState } from "./tab.ts"

export interface ActionTabsOptions {
  requestWidePanel?: (() => void) | undefined
  onLastTabClosed?: (() => void) | undefined
}

export type ActionTabs = ReturnType<typeof createActionTabs>

/**
 * A transition that changes nothing should return the state it was given: the closings compare the
 * two by identity to tell whether anything happened.
 */
type Transition = (state: TabState) => TabState

/**
 * Handed to the transitions as a function, so they make an id only where a tab needs one and stay
 * free of randomness themselves.
 */
const newID = () => crypto.randomUUID()

export function createActionTabs(options: ActionTabsOptions = {}) {
  // Raw state is not wrapped in proxies, so tabs and states can be compared by identity. It also
  // means that only assigning a new state is noticed; changing a tab in place would not be.
  let current = $state.raw(edit.noTabs)
  const tabs = $derived(current.tabs)
  const activeTabID = $derived(current.activeTabID)
  const activeTab = $derived(activeTabOf(current))

  // Untracked, so that an effect that changes a tab does not run again for every other change.
  function apply(transition: Transition) {
    // Only the reading is untracked; the assignment still wakes whatever shows the tabs.
    current = untrack(() => transition(current))
  }

  // The owner is asked before the change and whatever its outcome, so routing to a file that is
  // already open also asks for the width.
  function applyWide(transition: Transition) {
    untrack(() => options.requestWidePanel?.())
    apply(transition)
  }

  // Use this for every transition that can drop tabs: the plain apply would leave their terminals
  // running and the owner untold.
  const applyClosing = (transition: Transition) =>
    apply((state) => {
      const next = transition(state)
      // Tabs are compared as objects, so a closing must hand on the surviving ones unchanged. A
      // copied terminal tab would count as gone, and its process would be stopped.
      for (const tab of state.tabs) {
        // The tab goes either way, and the host ends what is left when the page does.
        if (tab.kind === "terminal" && !next.tabs.includes(tab)) desktopApi.stopTerminal(tab.terminalID).catch(() => {})
      }
      // The first test keeps a closing on an already empty strip from telling the owner again. The
      // call comes before the new state is assigned, so an owner that reads the store inside it
      // still finds the old tabs.
      if (next !== state && next.tabs.length === 0) options.onLastTabClosed?.()
      return next
    })

  // Getters keep the three values live for readers; plain properties would hold those of the
  // moment of creation.
  return {
    get tabs() {
      return tabs
    },
    get activeTabID() {
      return activeTabID
    },
    get activeTab() {
      return activeTab
    },

    addEmpty: () => apply((state) => open.addEmptyTab(state, newID)),
    addTerminal: (workspace: WorkspaceTarget, directory: string) =>
      apply((state) => open.addTerminalTab(state, { workspace, directory }, newID)),
    addBrowser: (workspace: WorkspaceTarget, directory: string, browser: open.BrowserOptions = {}) =>
      apply((state) => open.addBrowserTab(state, { workspace, directory }, browser, newID)),
    addFiles: (workspace: WorkspaceTarget, directory: string, files: open.FilesOptions = {}) =>
      applyWide((state) => open.addFilesTab(state, { workspace, directory }, files, newID)),
    addReview: (workspace: WorkspaceTarget, directory: string) =>
      applyWide((state) => open.addReviewTab(state, { workspace, directory }, newID)),
    routeFile(workspace: WorkspaceTarget, directory: string, path: string, route: open.RouteFileOptions = {}) {
      // A file opened from another tab leaves the panel's width alone; one routed from elsewhere
      // asks for a wide panel.
      const change = route.sourceTabID ? apply : applyWide
      change((state) => open.routeFileTab(state, { workspace, directory }, path, route, newID))
    },
    routeImage: (image: open.TabImage) => applyWide((state) => open.routeImageTab(state, image, newID)),
    openChat: (workspace: WorkspaceTarget, directory: string, defaults: open.ChatDefaults, chat?: ChatInfo) =>
      apply((state) => open.openChatTab(state, { workspace, directory }, defaults, chat, newID)),

    select: (id: string) => apply((state) => edit.selectTab(state, id)),
    update: (id: string, patch: TabPatch) => apply((state) => edit.updateTab(state, id, patch)),
    move: (id: string, index: number) => apply((state) => edit.moveTab(state, id, index)),

    close: (id: string) => applyClosing((state) => edit.closeTab(state, id)),
    // With an id that no tab has, nothing is closed.
    closeOthers: (id: string) => applyClosing((state) => edit.keepOnlyTab(state, id)),
    closeAll: () => applyClosing(edit.closeAllTabs),
    // Closes through the same path as the user's closings, so the project's terminals are stopped
    // too and the owner hears if no tab is left.
    closeWorkspace: (workspace: WorkspaceTarget) => applyClosing((state) => edit.closeWorkspaceTabs(state, workspace)),
  }
}
