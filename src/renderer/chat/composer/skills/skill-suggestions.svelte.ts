/** The skills offered while the prompt is a slash and the beginning of a name, and the keys that walk through them. */

export interface Skill {
  name: string
  description?: string
}

interface SuggestionSource {
  skills(): readonly Skill[]
  /** Empty while no menu may show. */
  prompt(): string
  setPrompt(prompt: string): void
}

export class SkillSuggestions {
  highlighted = $state(0)
  readonly #source: SuggestionSource
  #dismissed = $state(false)

  /** Empty while the menu is closed. */
  readonly offered = $derived.by(() => {
    const query = /^\/(\S*)$/.exec(this.#source.prompt())?.[1]?.toLowerCase()
    if (this.#dismissed || query === undefined) return []
    return this.#source.skills().filter(({ name }) => name.toLowerCase().includes(query))
  })

  constructor(source: SuggestionSource) {
    this.#source = source
  }

  noteTyping() {
    this.#dismissed = false
    this.highlighted = 0
  }

  choose = ({ name }: Skill) => {
    this.#source.setPrompt(`/${name} `)
    this.#dismissed = true
    this.highlighted = 0
  }

  /** Answers whether the key was the menu's. */
  handleKey(key: string) {
    const { offered, highlighted } = this
    if (offered.length === 0) return false
    if (key === "ArrowDown") this.highlighted = (highlighted + 1) % offered.length
    else if (key === "ArrowUp") this.highlighted = (highlighted + offered.length - 1) % offered.length
    else if (key === "Enter" || key === "Tab") this.choose(offered[highlighted] ?? offered[0]!)
    else if (key === "Escape") this.#dismissed = true
    else return false
    return true
  }
}
