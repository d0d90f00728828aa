// Where keys go that are pressed while nothing has the focus, as after a button that has gone: on into the message in which
// the user was, or else into the only one of that chat. In doubt they go nowhere, and the user clicks. What is meant for a
// terminal, an editor, a site or another chat must not reach the agent.
import { on } from "svelte/events"

const VIEW = "[data-panel] [role=tabpanel]"
/** What surrounds a message, with its queue and its buttons. */
const FRAME = ".surface"

export class MessageInUse {
  /** The chat that was used last. None after anything else that takes text. */
  #chat: Element | null = null
  /** In that chat, as a sent message may be edited above the next one. */
  #frame: Element | null = null
  /** A panel whose tabs were used since: the text may be meant for what it shows now. */
  #rival: HTMLElement | null = null

  /** Dialogs and menus lie outside the workbench, and change nothing. */
  watch = (workbench: HTMLElement) => {
    // The main chat comes before the panels.
    this.#chat = workbench.querySelector("[data-chat]")
    const cleanUps = [on(workbench, "pointerdown", this.#note), on(workbench, "focusin", this.#note)]
    return () => {
      for (const cleanUp of cleanUps) cleanUp()
    }
  }

  #note = ({ target }: Event) => {
    const used = target as Element
    const panel = used.closest<HTMLElement>("[data-panel]")
    const chat = used.closest("[data-chat]")
    const frame = used.closest(FRAME)
    // An edited message lies in the transcript, and is left with a press there. The one below is not.
    if (frame || !chat?.contains(this.#frame) || this.#frame?.closest("[role=log]")) this.#frame = frame

    // Only the focus tells of a press inside an embedded site.
    const view = used.closest(VIEW) ?? document.activeElement?.closest(VIEW)
    if (chat) this.#chat = chat
    else if (view) this.#chat = view.querySelector("[data-chat]")
    // The sidebar and the window's buttons are about the main chat, and lead nobody there who was elsewhere.
    if (!panel && this.#chat?.closest("[data-panel]")) this.#chat = null

    if (chat || used.closest(VIEW)) this.#rival = null
    else if (panel) this.#rival = this.#isOnlyChatIn(panel) ? null : panel
  }

  /** Whether the panel shows the chat in use and has no other: when another tab is closed, that stays as it is. */
  #isOnlyChatIn(panel: Element) {
    const [chat, ...others] = panel.querySelectorAll("[data-chat]")
    return chat === this.#chat && others.length === 0 && !chat?.closest("[inert]")
  }

  focus = () => {
    const rival = this.#rival?.inert ? null : this.#rival
    if (rival && !rival.querySelector("[role=tabpanel]:not([inert]) .launcher")) return
    const messages = [...(this.#chat?.querySelectorAll<HTMLElement>(`${FRAME} textarea`) ?? [])]
    const message = messages.length > 1 ? messages.find((each) => this.#frame?.contains(each)) : messages[0]
    message?.focus()
  }
}
