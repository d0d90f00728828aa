// The one message that the account service may hold for the user, and the user's answer to it.
import type { InboxActionRequest, InboxMessage, InboxState } from "../../../bridge/records/account.ts"
import { desktopApi } from "../../state/desktop-api.ts"

export type InboxAction = InboxActionRequest["action"]

export class Inbox {
  message = $state.raw<InboxMessage>()
  busy = $state(false)
  error = $state("")
  #revision = 0

  async load() {
    // The host pushes the state again when it changes.
    const state = await desktopApi.getInboxState().catch(() => undefined)
    if (state) this.apply(state)
  }

  apply({ revision, message }: InboxState) {
    if (revision < this.#revision) return
    this.#revision = revision
    this.clear()
    this.message = message
  }

  clear() {
    this.message = undefined
    this.busy = false
    this.error = ""
  }

  respond = async (action: InboxAction) => {
    const id = this.message?.id
    if (this.busy || id === undefined) return
    this.busy = true
    this.error = ""
    const answer = await desktopApi
      .respondToInboxMessage({ id, action })
      .catch(() => ({ status: "failed", message: "Не удалось обработать сообщение. Попробуйте ещё раз." }) as const)
    // The next message may have been pushed meanwhile; this answer is not about it.
    if (this.message?.id !== id) return
    this.busy = false
    if (answer.status === "failed") this.error = answer.message
    else this.clear()
  }
}
