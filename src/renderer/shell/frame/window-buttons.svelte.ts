// Who draws the window's buttons, and how much room they take in the top corners. A window without a frame has the
// page's own; one without a title bar has the browser's laid over the page; any other keeps them outside the page.
import { MediaQuery } from "svelte/reactivity"

interface ControlsOverlay extends EventTarget {
  visible: boolean
  getTitlebarAreaRect(): DOMRect
}

const ownButtonsWidth = 3 * 44

class WindowButtons {
  readonly #unframed = new MediaQuery("(display-mode: unframed)")
  #overlaid = $state.raw({ left: 0, right: 0 })

  get drawnByPage() {
    return this.#unframed.current
  }
  get left() {
    return this.#overlaid.left
  }
  get right() {
    return this.drawnByPage ? ownButtonsWidth : this.#overlaid.right
  }

  /** For an effect: keeps the room current, and tells it to the style sheets. */
  follow() {
    $effect(() => {
      const { style } = document.documentElement
      style.setProperty("--window-controls-left", `${this.left}px`)
      style.setProperty("--window-controls-right", `${this.right}px`)
    })

    const overlay: ControlsOverlay | undefined = Reflect.get(navigator, "windowControlsOverlay")
    if (!overlay) return
    const measure = () => {
      const free = overlay.getTitlebarAreaRect()
      this.#overlaid = overlay.visible ? { left: free.left, right: innerWidth - free.right } : { left: 0, right: 0 }
    }
    measure()
    overlay.addEventListener("geometrychange", measure)
    return () => overlay.removeEventListener("geometrychange", measure)
  }
}

export const windowButtons = new WindowButtons()
