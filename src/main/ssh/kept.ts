// What lasts: one for each workspace, opened for the first who needs it. One that has ended is forgotten, and the next
// use opens another.

interface Entry<Value> {
  readonly value: Promise<Value>
  readonly ending: AbortController
}

export type Kept<Value> = ReturnType<typeof createKept<Value>>

/** `start` aborts `ending` when the value has ended by itself, and ends the value when somebody else does. */
export function createKept<Value>(start: (id: string, ending: AbortController) => Promise<Value>) {
  const entries = new Map<string, Entry<Value>>()

  function enter(id: string): Entry<Value> {
    const ending = new AbortController()
    ending.signal.addEventListener("abort", () => entries.delete(id))
    const entry = { value: start(id, ending), ending }
    entry.value.catch(() => ending.abort())
    entries.set(id, entry)
    return entry
  }

  return {
    open: (id: string) => (entries.get(id) ?? enter(id)).value,
    end: (id: string) => entries.get(id)?.ending.abort(),
    endAll() {
      for (const { ending } of entries.values()) ending.abort()
    },
  }
}
