// The sizes of the two panels around the chat, and the drags that change them. A requested size is kept when the
// window is too small for it, so it comes back when the window grows.
import {
  clampBottomPanelHeight,
  clampPanelWidth,
  DEFAULT_BOTTOM_PANEL_HEIGHT,
  DEFAULT_PANEL_WIDTH,
  HEADER_HEIGHT,
  maxPanelWidth,
  WIDE_PANEL_WIDTH,
} from "./panel-sizes.ts"

interface Surroundings {
  browserOpen: boolean
  sidebarOpen: boolean
  sidebarWidth: number
  collapseSidebar?: (() => void) | undefined
}

/**
 * `updateViewport` has to run first and again after a window resize: with the initial zeros every
 * panel width clamps to the 360 minimum and pointer distances come out negative. A drag is a
 * start, any number of updates and a stop; updates outside it are ignored.
 */
export class PanelLayout {
  /** As requested. */
  actionPanelWidth = $state(DEFAULT_PANEL_WIDTH)
  /** As drawn. */
  visibleActionPanelWidth = $state(DEFAULT_PANEL_WIDTH)
  #bottomPanelHeight = $state(DEFAULT_BOTTOM_PANEL_HEIGHT)
  #viewportWidth = $state(0)
  #viewportHeight = $state(0)
  #resizingActionPanel = $state(false)
  #resizingBottomPanel = $state(false)
  /**
   * The pointer's distance from the right edge at the previous move, which tells widening from
   * narrowing. It is not reactive, since only the drag methods read it.
   */
  #lastDistance = 0

  get resizingActionPanel() {
    return this.#resizingActionPanel
  }
  get resizingBottomPanel() {
    return this.#resizingBottomPanel
  }

  updateViewport = () => {
    this.#viewportWidth = window.innerWidth
    this.#viewportHeight = window.innerHeight
  }

  /**
   * Clamps on reading and leaves the request alone: 720 asked for in a 700 pixel window beside a
   * 260 pixel sidebar gives 360.
   */
  browserWidth = (sidebarOpen: boolean, sidebarWidth: number) =>
    clampPanelWidth(this.actionPanelWidth, this.#room(sidebarOpen, sidebarWidth))

  terminalHeight = () => this.#clampHeight(this.#bottomPanelHeight)

  resizeActionPanel = () => {
    this.#resizingActionPanel = true
    // Starts from the requested width, which may exceed the drawn one, so a first move that stays
    // below it counts as narrowing and cannot collapse the sidebar.
    this.#lastDistance = this.actionPanelWidth
  }

  updateActionPanel = (event: { clientX: number }, surroundings: Surroundings) => {
    if (!this.#resizingActionPanel || !surroundings.browserOpen) return
    const { sidebarOpen, sidebarWidth, collapseSidebar } = surroundings
    const distance = this.#viewportWidth - event.clientX
    const growing = distance > this.#lastDistance
    this.#lastDistance = distance
    if (growing) this.#widenTo(distance, sidebarOpen, sidebarWidth, collapseSidebar)
    else this.actionPanelWidth = clampPanelWidth(distance, this.#room(sidebarOpen, sidebarWidth))
  }

  stopResizeActionPanel = () => {
    this.#resizingActionPanel = false
    this.#lastDistance = 0
  }

  resizeBottomPanel = () => {
    this.#resizingBottomPanel = true
  }

  updateBottomPanel = (event: { clientY: number }, terminalOpen: boolean) => {
    if (!this.#resizingBottomPanel || !terminalOpen) return
    // Stores the clamped height, so dragging past a bound leaves no larger request behind to
    // reappear when the window grows.
    this.#bottomPanelHeight = this.#clampHeight(this.#viewportHeight - event.clientY)
  }

  stopResizeBottomPanel = () => {
    this.#resizingBottomPanel = false
  }

  /** Makes room for a file, a diff or a picture. */
  requestWidePanel = (sidebarOpen: boolean, sidebarWidth: number, collapseSidebar?: () => void) =>
    this.#widenTo(Math.max(this.actionPanelWidth, WIDE_PANEL_WIDTH), sidebarOpen, sidebarWidth, collapseSidebar)

  /** Takes the sidebar's room when nothing else is left. */
  #widenTo(width: number, sidebarOpen: boolean, sidebarWidth: number, collapseSidebar?: () => void) {
    const room = this.#room(sidebarOpen, sidebarWidth)
    const needsSidebar = sidebarOpen && width > maxPanelWidth(room)
    if (needsSidebar) collapseSidebar?.()
    // `sidebarOpen` still holds the state from before the collapse, so the whole window counts as
    // room here; with the old room the panel would stop at its former maximum.
    this.actionPanelWidth = clampPanelWidth(width, needsSidebar ? this.#viewportWidth : room)
  }

  #room(sidebarOpen: boolean, sidebarWidth: number) {
    return Math.max(0, this.#viewportWidth - (sidebarOpen ? sidebarWidth : 0))
  }

  #clampHeight(height: number) {
    return clampBottomPanelHeight(height, this.#viewportHeight - HEADER_HEIGHT)
  }
}
