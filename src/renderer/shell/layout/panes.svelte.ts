// Which parts of the window are open, and how wide the sidebar is. When the window cannot hold sidebar, chat and right
// panel side by side, the one that the user did not just ask for gives way.

import { innerWidth } from "svelte/reactivity/window"
import { DEFAULT_PANEL_WIDTH, MIN_CHAT_WIDTH, MIN_PANEL_WIDTH } from "../../chat/panel-layout/panel-sizes.ts"
import type { ChatControls } from "../../chat-state/chat-controls.ts"
import { clamp } from "../../kit/clamp.ts"

const minSidebarWidth = 220
const maxSidebarWidth = 360

/** Create it while a component starts. */
export class Panes {
  sidebarOpen = $state(true)
  sidebarWidth = $state(260)
  resizingSidebar = $state(false)
  bottomPanelOpen = $state(false)
  actionPanelWidth = $state(DEFAULT_PANEL_WIDTH)
  visibleActionPanelWidth = $state(DEFAULT_PANEL_WIDTH)
  settingsOpen = $state(false)
  paletteOpen = $state(false)
  #rightPanelWanted = $state(false)
  readonly #chat: ChatControls

  constructor(chat: ChatControls) {
    this.#chat = chat
    $effect(() => {
      if (this.sidebarOpen && this.#crowded) this.collapseSidebar()
    })
  }

  /** The agent opens the panel too, for its browser. */
  get rightPanelVisible() {
    return this.#rightPanelWanted || this.#chat.browserOpen
  }

  get #crowded() {
    return this.rightPanelVisible && (innerWidth.current ?? 0) < this.sidebarWidth + MIN_PANEL_WIDTH + MIN_CHAT_WIDTH
  }

  toggleSidebar = () => {
    if (!this.sidebarOpen && this.#crowded) this.closeRightPanel()
    this.sidebarOpen = !this.sidebarOpen
  }

  collapseSidebar = () => {
    this.sidebarOpen = false
    this.resizingSidebar = false
  }

  resizeSidebar = (event: PointerEvent) => {
    if (this.resizingSidebar) this.sidebarWidth = clamp(event.clientX, minSidebarWidth, maxSidebarWidth)
  }

  openRightPanel = () => {
    this.#rightPanelWanted = true
  }

  closeRightPanel = () => {
    this.#rightPanelWanted = false
    this.#chat.closeBrowser()
  }

  toggleRightPanel = () => (this.rightPanelVisible ? this.closeRightPanel() : this.openRightPanel())

  toggleBottomPanel = () => {
    this.bottomPanelOpen = !this.bottomPanelOpen
  }

  togglePalette = () => {
    this.paletteOpen = !this.paletteOpen
  }

  openSettings = () => {
    this.settingsOpen = true
  }
}
