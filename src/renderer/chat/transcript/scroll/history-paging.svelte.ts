// Asks for older messages when the top of the transcript comes near, and when the rows are too few to scroll at all.
import { tick } from "svelte"

const NEAR_TOP = 80

interface History {
  readonly messages: readonly { id: string }[]
  readonly hasOlderMessages: boolean
  readonly loadingOlderMessages: boolean
  readonly loadOlderMessages?: () => Promise<unknown>
}

export class HistoryPaging {
  readonly #history: History
  readonly #list: () => HTMLElement | undefined
  /** The oldest message when the load under way began. */
  #loadingBefore = $state<string>()
  #filledBefore: string | undefined

  constructor(history: History, list: () => HTMLElement | undefined) {
    this.#history = history
    this.#list = list
  }

  /** Rows that appear now are older ones: the list keeps those in view in their place. */
  get prepending() {
    return this.#loadingBefore !== undefined && this.#loadingBefore !== this.#oldestID
  }

  scrolled(offset: number) {
    if (offset <= NEAR_TOP && this.#canLoad) void this.#load()
  }

  /** Tried once for each page, so a load that fails is not repeated at every change of the layout. */
  async fillView() {
    await tick()
    if (!this.#canLoad || this.#filledBefore === this.#oldestID) return
    const list = this.#list()
    if (!list?.clientHeight || list.scrollHeight - list.clientHeight > NEAR_TOP) return
    this.#filledBefore = this.#oldestID
    await this.#load()
  }

  reset() {
    this.#filledBefore = undefined
    this.#loadingBefore = undefined
  }

  get #oldestID() {
    return this.#history.messages[0]?.id ?? ""
  }

  get #canLoad() {
    const { hasOlderMessages, loadingOlderMessages, loadOlderMessages } = this.#history
    return hasOlderMessages && !loadingOlderMessages && this.#loadingBefore === undefined && !!loadOlderMessages
  }

  async #load() {
    const before = this.#oldestID
    this.#loadingBefore = before
    try {
      await this.#history.loadOlderMessages?.()
      await tick()
    } finally {
      if (this.#loadingBefore === before) this.#loadingBefore = undefined
    }
    // A page can fold into a row that is already there and change no size.
    await this.fillView()
  }
}
