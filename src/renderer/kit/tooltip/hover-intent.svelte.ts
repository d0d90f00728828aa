/** When a tooltip shows. An interactive one waits a little both ways, so that the pointer can cross over into it. */

const SHOW_DELAY_MS = 220
const HIDE_DELAY_MS = 120

/** The page shows one interactive tooltip at most. */
let shownInteractive: HoverIntent | undefined

export class HoverIntent {
  shown = $state(false)
  #showTimer: ReturnType<typeof setTimeout> | undefined
  #hideTimer: ReturnType<typeof setTimeout> | undefined

  showSoon(): void {
    clearTimeout(this.#hideTimer)
    if (this.shown) return
    this.#showTimer ??= setTimeout(() => {
      this.#showTimer = undefined
      shownInteractive?.hide()
      shownInteractive = this
      this.shown = true
    }, SHOW_DELAY_MS)
  }

  hideSoon(): void {
    this.#clearTimers()
    this.#hideTimer = setTimeout(() => this.hide(), HIDE_DELAY_MS)
  }

  hide(): void {
    this.dispose()
    this.shown = false
  }

  dispose(): void {
    this.#clearTimers()
    if (shownInteractive === this) shownInteractive = undefined
  }

  #clearTimers(): void {
    clearTimeout(this.#showTimer)
    clearTimeout(this.#hideTimer)
    this.#showTimer = undefined
  }
}
