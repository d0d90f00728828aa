// The bounds of the right and the bottom panel, in pixels.
import { clamp } from "../../kit/clamp.ts"

export const DEFAULT_PANEL_WIDTH = 460
export const MIN_PANEL_WIDTH = 360
export const WIDE_PANEL_WIDTH = 720
export const MIN_CHAT_WIDTH = 420
export const DEFAULT_BOTTOM_PANEL_HEIGHT = 256
export const HEADER_HEIGHT = 48
const MIN_BOTTOM_PANEL_HEIGHT = 160
const MIN_CHAT_HEIGHT = 280

/**
 * The panel's minimum wins over the chat's: with less than 780 pixels available the panel stays at
 * 360 and the chat gets under 420.
 */
export const maxPanelWidth = (available: number) => Math.max(MIN_PANEL_WIDTH, available - MIN_CHAT_WIDTH)

export const clampPanelWidth = (width: number, available: number) =>
  Math.min(Math.max(Math.round(width), MIN_PANEL_WIDTH), maxPanelWidth(available))

/**
 * `available` must already exclude the header: a 900 pixel window passes 852, which allows 572.
 */
export const clampBottomPanelHeight = (height: number, available: number) =>
  clamp(Math.round(height), MIN_BOTTOM_PANEL_HEIGHT, available - MIN_CHAT_HEIGHT)
