// Many requests to one server, of which only a few are under way at any moment: thousands at once run into its limits.

/** Answers what each item gave, in their order. After a failure no further item is begun. */
export async function fewAtATime<Item, Result>(
  items: readonly Item[],
  ask: (item: Item) => Promise<Result>,
  width = 8,
) {
  const results: Result[] = []
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await ask(items[index]!)
    }
  }
  try {
    await Promise.all(Array.from({ length: width }, work))
  } finally {
    next = items.length
  }
  return results
}
