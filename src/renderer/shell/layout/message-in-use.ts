// Where keys go that are pressed while nothing has the focus, as after a button that has gone: on into the message in which
// the user was, or else into the only one of that chat. In doubt they go nowhere, and the user clicks. What is meant for a
// terminal, an editor, a site or another chat must not reach the agent.
import { on } from "svelte/events"

const VIEW = "[data-panel] [role=tabpanel]"
/** What surrounds a message, with its queue and its buttons. */
const FRAME = ".surface"

export class MessageInUse {
  /** The chat that was used last. */
  #chat: Element | null = null
  /** Whether something else was used since, or another chat may be meant by now. */
  #isElsewhere = false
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
    if (view) this.#enter(view)
    else if (panel) this.#noteTabs(used, panel)
    // The sidebar and the window's buttons are about the main chat, and lead nobody there who was elsewhere.
    else if (used.closest("[data-sidebar], header") && this.#chat?.closest("[data-panel]")) this.#isElsewhere = true
  }

  #enter(view: Element) {
    const chat = view.matches("[data-chat]") ? view : view.querySelector("[data-chat]")
    this.#isElsewhere = !chat
    if (chat) this.#chat = chat
    this.#rivals.clear()
  }

  #noteTabs(used: Element, panel: HTMLElement) {
    this.#rivals.add(panel)
    const control = used.closest("[aria-controls]")
    const view = document.getElementById(control?.getAttribute("aria-controls") ?? "")
    const isTab = control?.matches("[role=tab]")
    if (view?.contains(this.#chat)) {
      if (isTab) this.#enter(view)
    } else if (isTab || (panel.contains(this.#chat) && view?.querySelector("[data-chat]"))) {
      // Also when another chat of the panel is closed: which one is meant next is in doubt.
      this.#isElsewhere = true
    }
  }

  #isRival = (panel: HTMLElement) => {
    const shown = panel.querySelector("[role=tabpanel]:not([inert])")
    return !panel.inert && !shown?.querySelector(".launcher") && !shown?.contains(this.#chat)
  }

  focus = () => {
    if (!this.#chat || this.#isElsewhere || [...this.#rivals].some(this.#isRival)) return
    const messages = [...this.#chat.querySelectorAll<HTMLElement>(`${FRAME} textarea`)]
    const message = messages.length > 1 ? messages.find((each) => this.#frame?.contains(each)) : messages[0]
    message?.focus()
  }
}
