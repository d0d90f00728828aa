/** Where a new window opens: in its usual size, or maximised where the screen's work area has no room for that. */

import type { Protocol } from "devtools-protocol"

const USUAL_SIZE = { width: 1368, height: 860 }

type Screen = Pick<
  Protocol.Emulation.ScreenInfo,
  "left" | "top" | "width" | "height" | "availLeft" | "availTop" | "availWidth" | "availHeight"
>

const within = (start: number, length: number, value: number) => value >= start && value < start + length

/** `left` and `top` are where the browser has put it. */
export function initialBounds(
  screens: readonly Screen[],
  { left = 0, top = 0 }: Protocol.Browser.Bounds,
): Protocol.Browser.Bounds {
  const screen =
    screens.find((it) => within(it.left, it.width, left) && within(it.top, it.height, top)) ?? screens.at(0)
  if (!screen) return USUAL_SIZE
  const { width, height } = USUAL_SIZE
  const { availLeft, availTop, availWidth, availHeight } = screen
  // The window manager knows the size of the frame that it may add.
  if (availWidth < width || availHeight < height) return { windowState: "maximized" }
  return {
    left: Math.max(availLeft, Math.min(left, availLeft + availWidth - width)),
    top: Math.max(availTop, Math.min(top, availTop + availHeight - height)),
    width,
    height,
  }
}
