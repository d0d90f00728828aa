// "The latest answer wins". Nothing is cancelled on the bridge: whoever awaits an answer takes a ticket first and
// drops the answer when the ticket is no longer current.

export type IsCurrent = () => boolean

export class Latest {
  #revision = 0

  /** A ticket that outdates all earlier ones. */
  begin(): IsCurrent {
    this.invalidate()
    return this.watch()
  }

  /** A ticket that leaves the earlier ones current. */
  watch(): IsCurrent {
    const revision = this.#revision
    return () => revision === this.#revision
  }

  invalidate() {
    this.#revision++
  }
}
