// One level of the transactions that are open on a connection: the outermost one, or a savepoint inside it.
import type { Effect } from "effect"

export class Transaction {
  /** False once it has committed or rolled back; tasks that outlive it still carry it. */
  open = true
  /** What waits for the outermost commit, in the order in which it was asked for. */
  readonly afterCommit: Array<Effect.Effect<void>> = []
  readonly parent: Transaction | undefined
  readonly depth: number

  constructor(parent: Transaction | undefined) {
    this.parent = parent
    this.depth = parent === undefined ? 0 : parent.depth + 1
  }
}
