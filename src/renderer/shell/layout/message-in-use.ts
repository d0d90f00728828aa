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
  /** The message that was used last: a sent one may be edited above the next. */
  #frame: Element | null = null
  /** Panels whose tabs were used since. What they show now may be meant. */
  readonly #rivals = new Set<HTMLElement>()

  /** Dialogs and menus lie outside the workbench, and change nothing. */
  watch = (workbench: HTMLElement) => {
    // The main chat comes before the panels.
    this.#chat = workbench.querySelector("[data-chat]")
    const note = ({ target }: Event) => this.#note(target as Element)
    const cleanUps = [
      on(workbench, "pointerdown", note),
      on(workbench, "focusin", note),
      // An embedded site takes the focus without a word.
      on(window, "blur", () => document.activeElement?.closest(VIEW) && this.#note(document.activeElement)),
    ]
    return () => {
      for (const cleanUp of cleanUps) cleanUp()
    }
  }

  #note(used: Element) {
    const frame = used.closest(FRAME)
    // An edited message is left with any press beside it. The one below the transcript is not.
    if (frame || this.#frame?.closest("[role=log]")) this.#frame = frame

    const panel = used.closest<HTMLElement>("[data-panel]")
    const view = used.closest("[data-chat]") ?? used.closest(VIEW)
    if (view) {
      this.#chat = view.matches("[data-chat]") ? view : view.querySelector("[data-chat]")
      this.#rivals.clear()
    } else if (panel) {
      if (this.#isAboutAnother(used, panel)) this.#chat = null
      this.#rivals.add(panel)
    } else if (used.closest("[data-sidebar], header") && this.#chat?.closest("[data-panel]")) {
      // The sidebar and the window's buttons are about the main chat, and lead nobody there who was elsewhere.
      this.#chat = null
    }
  }

  /** Whether a tab of something else was pressed, or the cross of a chat beside which the panel shows the one in use. */
  #isAboutAnother(used: Element, panel: Element) {
    const control = used.closest("[aria-controls]")
    const view = document.getElementById(control?.getAttribute("aria-controls") ?? "")
    if (!view || view.contains(this.#chat)) return false
    return control?.matches("[role=tab]") || (panel.contains(this.#chat) && view.querySelector("[data-chat]") !== null)
  }

  #isRival = (panel: HTMLElement) => {
    const shown = panel.querySelector("[role=tabpanel]:not([inert])")
    return !panel.inert && !shown?.querySelector(".launcher") && !shown?.contains(this.#chat)
  }

  focus = () => {
    if (!this.#chat || [...this.#rivals].some(this.#isRival)) return
    const messages = [...this.#chat.querySelectorAll<HTMLElement>(`${FRAME} textarea`)]
    const message = messages.length > 1 ? messages.find((each) => this.#frame?.contains(each)) : messages[0]
    message?.focus()
  }
}
