// The projects whose chats the user has folded away, by workspace key.
import { PersistedValue } from "../../state/persisted.svelte.ts"

/**
 * Accepts only an array of non-empty strings: one bad entry rejects the whole list with undefined.
 * Duplicates merge, so ["a","b","a"] gives ["a","b"].
 */
function parseCollapsedProjects(text: string): string[] | undefined {
  const stored: unknown = JSON.parse(text)
  const valid = Array.isArray(stored) && stored.every((key) => typeof key === "string" && key !== "")
  return valid ? [...new Set(stored)] : undefined
}

export class CollapsedProjects {
  readonly #keys = new PersistedValue<string[]>("velto.sidebar.collapsedProjects.v2", [], parseCollapsedProjects)

  has(key: string) {
    return this.#keys.value.includes(key)
  }

  toggle(key: string) {
    const keys = this.#keys.value
    // Builds a new array either way, so the one read above is not changed in place.
    this.#keys.value = this.has(key) ? keys.filter((other) => other !== key) : [...keys, key]
  }

  destroy = () => this.#keys.destroy()
}
