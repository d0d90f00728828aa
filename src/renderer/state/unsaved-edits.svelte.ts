// Whether anything on the page has edits that are stored nowhere yet, and the question of the ways out that drop them.
import { type Loss, lossOf } from "../kit/modal/loss.ts"
import { whenChanged } from "./when-changed.svelte.ts"

interface Holder {
  /** Answers the path of the file that the edits are in, if they are in one. */
  file?: () => string | undefined
  /** What it holds was written to the agent. */
  isMessage?: boolean
}

interface PendingExit {
  loss: Loss
  /** Those with unsaved text. */
  files: string[]
  proceed(): void
}

class UnsavedEdits {
  /** A way out that waits for the user's word, with what it would drop. */
  pendingExit = $state.raw<PendingExit>()
  readonly #holders = new Set<Holder>()

  get exist() {
    return this.#holders.size > 0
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
    const holders = [...this.#holders]
    this.pendingExit = {
      loss: lossOf(holders.map(({ isMessage = false }) => isMessage)),
      files: holders.flatMap(({ file }) => file?.() ?? []),
      proceed: () => {
        this.pendingExit = undefined
        exit()
      },
    }
  }

  keep = () => {
    this.pendingExit = undefined
  }
}

export const unsavedEdits = new UnsavedEdits()
