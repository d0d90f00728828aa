/** A section that opens by itself while its text streams in the live message, and then closes what it opened. */

/** Made while a component initialises. The user's own toggles hold until `streaming` or `active` changes. */
export class SelfOpening {
  expanded = $state(false)
  #openedItself = false

  constructor(isStreaming: () => boolean, isActive: () => boolean) {
    // Through these the rule sees changes of the values only, not each new block object.
    const streaming = $derived(isStreaming())
    const active = $derived(isActive())
    $effect.pre(() => {
      if (streaming && active) {
        this.#openedItself = true
        this.expanded = true
      } else if (this.#openedItself && !streaming) {
        this.#openedItself = false
        this.expanded = false
      }
    })
  }

  toggle = (): void => {
    this.expanded = !this.expanded
  }
}
