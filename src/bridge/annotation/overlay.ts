// What the picker draws over somebody else's page: a highlight box, a hint and a crosshair. Styles are set on the
// elements themselves, which a site's content policy allows and its style sheets hardly reach.
import type { BrowserRect } from "../records/browser.ts"

const ABOVE_ALL = "all: initial; position: fixed; z-index: 2147483647; pointer-events: none; box-sizing: border-box;"

const BOX = `${ABOVE_ALL} left: 0; top: 0; width: 100vw; height: 100vh; border: 2px solid #7cb8ff; border-radius: 3px;
  background: rgb(124 184 255 / 16%); box-shadow: 0 0 0 200vmax rgb(10 14 22 / 32%);
  transition: left 60ms, top 60ms, width 60ms, height 60ms;`

const HINT = `${ABOVE_ALL} left: 50%; bottom: 20px; transform: translateX(-50%); padding: 8px 14px; border-radius: 999px;
  background: rgb(22 24 29 / 94%); color: #fff; box-shadow: 0 0 0 1px rgb(255 255 255 / 14%), 0 6px 20px rgb(0 0 0 / 30%);
  font: 500 13px/18px system-ui, sans-serif; white-space: nowrap;`

export const showOverlay = () => {
  const root = document.documentElement
  const box = document.createElement("div")
  box.setAttribute("data-durev-odirazi-annotation", "selection")
  box.style.cssText = BOX
  const hint = document.createElement("div")
  hint.textContent = "Выберите элемент для аннотации"
  hint.style.cssText = HINT

  const { cursor } = root.style
  root.style.cursor = "crosshair"
  root.append(box, hint)

  return {
    owns: (element: Element) => element === box || element === hint,
    highlight({ x, y, width, height }: BrowserRect) {
      box.style.left = `${x}px`
      box.style.top = `${y}px`
      box.style.width = `${Math.max(1, width)}px`
      box.style.height = `${Math.max(1, height)}px`
    },
    remove() {
      root.style.cursor = cursor
      box.remove()
      hint.remove()
    },
  }
}
