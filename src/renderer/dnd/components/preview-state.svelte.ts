/** A drop preview takes its size at once but shows only after a delay; leaving, it fades at once and keeps its size a while. */
import type { Size } from "../geometry.ts"

const NO_SIZE = { width: 0, height: 0 }

export class PreviewState {
  size = $state.raw<Size>(NO_SIZE)
  revealed = $state(false)
  /** Changes without a transition, for one frame. */
  instant = $state(false)
  #showTimer: ReturnType<typeof setTimeout> | undefined
  #collapseTimer: ReturnType<typeof setTimeout> | undefined

  show(size: Size, delay: number, immediate: boolean): void {
    this.size = size
    clearTimeout(this.#collapseTimer)
    if (immediate) {
      this.stop()
      this.#skipTransition()
      this.revealed = true
    } else {
      this.#showTimer ??= setTimeout(() => {
        this.revealed = true
      }, delay)
    }
  }

  hide(delay: number, immediate: boolean): void {
    if (this.size === NO_SIZE) return
    this.stop()
    this.revealed = false
    if (immediate) {
      this.#skipTransition()
      this.size = NO_SIZE
    } else {
      this.instant = false
      this.#collapseTimer = setTimeout(() => {
        this.size = NO_SIZE
      }, delay)
    }
  }

  stop(): void {
    clearTimeout(this.#showTimer)
    clearTimeout(this.#collapseTimer)
    this.#showTimer = undefined
  }

  #skipTransition(): void {
    this.instant = true
    requestAnimationFrame(() => {
      this.instant = false
    })
  }
}
