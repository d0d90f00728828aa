// Whether anything on the page has edits that are stored nowhere yet, and the question of the ways out that drop them.
import { whenChanged } from "./when-changed.svelte.ts"

class UnsavedEdits {
  /** A way out that waits for the user's word. */
  pendingExit = $state.raw<() => void>()
  #holders = 0

  get exist() {
    return this.#holders > 0
  }

  /** Call it while an editor starts: what it holds counts until it goes. */
  watch(isDirty: () => boolean) {
    whenChanged(isDirty, (dirty) => {
      if (!dirty) return
      this.#holders++
      return () => void this.#holders--
    })
  }

  /** For what ends the page or the sign-in: runs it at once, or once the user has given the edits up. */
  guard(exit: () => void) {
    if (!this.exist) return exit()
    this.pendingExit = () => {
      this.pendingExit = undefined
      exit()
    }
  }

  keep = () => {
    this.pendingExit = undefined
  }
}

export const unsavedEdits = new UnsavedEdits()
