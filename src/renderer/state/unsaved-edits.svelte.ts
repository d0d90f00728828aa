// Whether anything on the page has edits that are stored nowhere yet, and the question of the ways out that drop them.
import { lossOf } from "../kit/modal/loss.ts"
import { whenChanged } from "./when-changed.svelte.ts"

interface Holder {
  /** Answers the path of the file that the edits are in, if they are in one. */
  file?: () => string | undefined
  /** What it holds was written to the agent. */
  isMessage?: boolean
}

class UnsavedEdits {
  /** A way out that waits for the user's word. */
  pendingExit = $state.raw<() => void>()
  readonly #holders = new Set<Holder>()

  get exist() {
    return this.#holders.size > 0
  }

  /** Those with unsaved text. */
  get files() {
    return [...this.#holders].flatMap(({ file }) => file?.() ?? [])
  }

  get loss() {
    return lossOf([...this.#holders].map(({ isMessage = false }) => isMessage))
  }

  /** Call it while an editor starts: what it holds counts until it goes. */
  watch(isDirty: () => boolean, holder: Holder = {}) {
    whenChanged(isDirty, (dirty) => {
      if (!dirty) return
      this.#holders.add(holder)
      return () => void this.#holders.delete(holder)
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
