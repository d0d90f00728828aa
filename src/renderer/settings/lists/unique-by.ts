/** Keeps the first item of each key. Lists from outside may repeat one, and a repeated key breaks a keyed `{#each}`. */
export function uniqueBy<Item>(items: readonly Item[], key: (item: Item) => string): Item[] {
  const seen = new Set<string>()
  return items.filter((item) => !seen.has(key(item)) && seen.add(key(item)))
}
