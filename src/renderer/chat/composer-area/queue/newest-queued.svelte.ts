/** Tells which prompt joined the queue last. Those that were there from the start do not count. */

export function newestQueuedID(queue: () => readonly { id: string }[]) {
  let seen: string[] | undefined
  let newest = $state("")
  $effect.pre(() => {
    const ids = queue().map(({ id }) => id)
    const joined = ids.findLast((id) => seen && !seen.includes(id))
    if (joined) newest = joined
    seen = ids
  })
  return () => newest
}
