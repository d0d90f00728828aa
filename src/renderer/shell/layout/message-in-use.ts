// Where keys go that are pressed while nothing has the focus, as after a button that has gone: into the message in which
// the user was last. What is meant for a terminal, an editor or a site must not reach the agent.

const SHOWN_CHAT = "[data-chat]:not([inert] *)"
const OTHER_TAB = "[data-panel] [role=tabpanel]:not(:has([data-chat]))"

export class MessageInUse {
  /** The panel of the chat in which the user was last, or the page for the main chat. A sent message has a form of its own. */
  #chat: { place: ParentNode; form: Element | null } | undefined = { place: document, form: null }
  /** The panel that was touched last, if only at its tabs. */
  #panel: HTMLElement | null = null

  /** Dialogs, menus and the window's own buttons change nothing. */
  note = ({ target }: Event) => {
    const used = target as Element
    const panel = used.closest<HTMLElement>("[data-panel]")
    const isChat = used.closest("[data-chat], [data-sidebar]") !== null
    if (!panel && !isChat) return
    this.#panel = panel
    if (isChat) this.#chat = { place: panel ?? document, form: used.closest("form") }
    else if (this.#wasInOtherTab(used, panel!)) this.#chat = undefined
  }

  #wasInOtherTab(used: Element, panel: Element) {
    // Only the focus tells of a press inside an embedded site.
    const isOther = [used, document.activeElement].some((each) => each?.closest(OTHER_TAB))
    return isOther || (panel === this.#chat?.place && !panel.querySelector(SHOWN_CHAT))
  }

  focus = () => {
    const [chat, panel] = [this.#chat, this.#panel]
    const isPanelInUse = panel && !panel.inert && panel !== chat?.place
    if (!chat || isPanelInUse) return
    const messages = [...chat.place.querySelectorAll<HTMLElement>(`${SHOWN_CHAT} form textarea`)]
    const message =
      messages.find((each) => chat.form?.contains(each)) ?? messages.find((each) => each.closest(".composer"))
    message?.focus()
  }
}
