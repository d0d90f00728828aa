// The find bar of one transcript: its query, the rows that match, and the way from one to the next.
import { tick } from "svelte"
import { hasOpenModal } from "../../../kit/index.ts"
import { Latest } from "../../../state/latest.ts"
import type { Row } from "../rows/rows.ts"
import { findSearchMatches } from "./matches.ts"
import { isActiveSearchScope } from "./search-scope.ts"

interface Transcript {
  rows: () => readonly Row[]
  root: () => HTMLElement | undefined
  centreRow: (index: number) => void
}

export class ChatSearch {
  isOpen = $state(false)
  query = $state("")
  /** The field takes the focus whenever this grows. */
  focusRequest = $state(0)
  #position = $state(0)
  #focusedBefore: Element | null = null
  readonly #transcript: Transcript
  readonly #scrolling = new Latest()

  readonly matches = $derived.by(() => findSearchMatches(this.#transcript.rows(), this.query))
  readonly index = $derived(this.#position < this.matches.length ? this.#position : 0)
  readonly current = $derived(this.matches.at(this.index))

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  open = () => {
    if (!this.isOpen) this.#focusedBefore = document.activeElement
    this.isOpen = true
    this.focusRequest++
  }

  close = () => {
    const hadFocus = this.#transcript.root()?.querySelector("[data-chat-search]:focus-within")
    if (hadFocus && this.#focusedBefore instanceof HTMLElement) this.#focusedBefore.focus({ preventScroll: true })
    this.#scrolling.invalidate()
    this.isOpen = false
    this.query = ""
    this.#position = 0
  }

  setQuery = (query: string) => {
    this.query = query
    this.#position = 0
    void this.#showCurrent()
  }

  step = (step: 1 | -1) => {
    const count = this.matches.length
    if (count === 0) return
    this.#position = (this.index + step + count) % count
    void this.#showCurrent()
  }

  /** For the window, in the capture phase. */
  handleKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return
    const closes = event.key === "Escape" && this.isOpen
    const opens = event.code === "KeyF" && (event.ctrlKey || event.metaKey) && !event.altKey && this.#answersShortcut()
    // A transcript under a dialog or in a closed panel is out of the user's reach.
    if (!(opens || closes) || hasOpenModal() || this.#transcript.root()?.closest("[inert]")) return
    event.preventDefault()
    if (opens) this.open()
    else this.close()
  }

  #answersShortcut() {
    // Sites and the editor have a search of their own, and a terminal's program its own use for the key.
    const isTaken = document.activeElement?.closest("iframe, controlledframe, .monaco-editor, .xterm")
    return this.#transcript.rows().length > 0 && !isTaken && isActiveSearchScope(this.#transcript.root())
  }

  async #showCurrent() {
    const isCurrent = this.#scrolling.begin()
    await tick()
    if (!isCurrent() || !this.current) return
    this.#transcript.centreRow(this.current.index)
    // The rows around the match are measured in one frame and stand in their places in the next.
    for (let frame = 0; frame < 2; frame++) {
      await new Promise(requestAnimationFrame)
      if (!isCurrent()) return
      const target = this.#transcript.root()?.querySelector("[data-chat-search-target]")
      const shown = target?.querySelector("[data-chat-search-match]") ?? target
      shown?.scrollIntoView({ block: "center", behavior: "instant" })
    }
  }
}
