// A picture from the web, such as an avatar. The window may not load it, so the host fetches it; one that fails is
// tried once more. Create it while a component starts.
import { desktopShell } from "./desktop-api.ts"

const retryDelayMs = 5000

export class OutsidePicture {
  /** A `data:` address; absent while the picture loads and after a failure. */
  source = $state<string>()
  #onFailure = () => {}

  constructor(address: () => string) {
    const url = $derived(address())
    $effect(() => (url ? this.#follow(url) : undefined))
  }

  /** For the image's `onerror`: what was fetched is no picture. */
  failed = () => this.#onFailure()

  #follow(url: string) {
    let wanted = true
    let retry: ReturnType<typeof setTimeout> | undefined

    const fail = () => {
      if (!wanted) return
      this.source = undefined
      retry ??= setTimeout(load, retryDelayMs)
    }
    const load = () =>
      desktopShell()
        ?.fetchPicture(url)
        .then((source) => {
          if (source && wanted) this.source = source
          else fail()
        }, fail)

    this.#onFailure = fail
    void load()
    return () => {
      wanted = false
      clearTimeout(retry)
      this.source = undefined
    }
  }
}
