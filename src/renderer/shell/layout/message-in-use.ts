// Where keys go that are pressed while nothing has the focus, as after a button that has gone: into the message in which
// the user was last. What is meant for a terminal, an editor or a site must not reach the agent.

const VIEW = "[data-panel] [role=tabpanel]"

export class MessageInUse {
  /** The panel of the chat in which the user was last, or the page for the main chat. None after a view without a chat. */
  #place: ParentNode | null = document
  /** What surrounds the message: a sent one may be edited above the next. */
  #frame: Element | null = null
  /** The panel that was touched last, if only at its tabs. */
  #panel: HTMLElement | null = null

  /** Dialogs, menus and the window's own buttons change nothing. */
  note = ({ target }: Event) => {
    const pressed = target as Element
    const tab = pressed.closest("[data-panel] [role=tab]")
    const used = (tab && document.getElementById(tab.getAttribute("aria-controls")!)) ?? pressed
    const panel = used.closest<HTMLElement>("[data-panel]")
    const chat = used.closest("[data-chat], [data-sidebar]")
    if (!panel && !chat) return
    this.#panel = panel
    const frame = used.closest(".composer, form")
    if (frame || (chat && !chat.contains(this.#frame))) this.#frame = frame
    // Only the focus tells of a press inside an embedded site.
    const view = used.closest(VIEW) ?? document.activeElement?.closest(VIEW)
    if (!panel) this.#place = document
    else if (view) this.#place = view.querySelector("[data-chat]") && view.closest("[data-panel]")
  }

  focus = () => {
    const [place, panel] = [this.#place, this.#panel]
    // After a press at the tabs of a panel, the text may be meant for what that shows.
    const isRival = panel && panel !== place && !panel.inert
    if (!place || (isRival && !panel.querySelector("[role=tabpanel]:not([inert]) .launcher"))) return
    const messages = [
      ...place.querySelectorAll<HTMLElement>("[data-chat]:not([inert] *) :is(.composer, form) textarea"),
    ]
    const message =
      messages.find((each) => this.#frame?.contains(each)) ?? messages.find((each) => each.closest(".composer"))
    message?.focus()
  }
}
