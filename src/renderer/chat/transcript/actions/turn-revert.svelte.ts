// Taking back the last turn: asked for, confirmed, and asked again when it failed.
import type { ChatViewProps } from "../chat-view-props.ts"

export class TurnRevert {
  /** The prompt whose revert waits for a confirmation. */
  requestedID = $state<string>()
  /** It failed, and is asked for again. The user may be typing the next prompt by now. */
  asksAgain = $state(false)
  #inFlight = $state(false)
  readonly #view: () => ChatViewProps

  constructor(view: () => ChatViewProps) {
    this.#view = view
  }

  get busy() {
    return this.#inFlight || !!this.#view().reverting
  }

  request = (messageID: string) => {
    if (this.busy) return
    this.requestedID = messageID
    this.asksAgain = false
  }

  cancel = () => {
    if (!this.#inFlight) this.requestedID = undefined
  }

  confirm = async () => {
    const messageID = this.requestedID
    const { revertLastTurn } = this.#view()
    if (this.#inFlight || !messageID || !revertLastTurn) return
    this.#inFlight = true
    this.requestedID = undefined
    try {
      const reverted = await revertLastTurn(messageID)
      // The user may be in another chat by now.
      if (reverted || !this.#view().messages?.some(({ id }) => id === messageID)) return
      this.requestedID = messageID
      this.asksAgain = true
    } finally {
      this.#inFlight = false
    }
  }
}
