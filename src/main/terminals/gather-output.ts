// A pseudo-terminal gives a flood in pieces of a few kilobytes, and a message for each would cost more than drawing it.
// After a quiet moment a piece goes out at once, so that a key's echo never waits; those on its heels go out together.

const GATHER_MS = 4

export function gatherOutput(send: (data: string) => void) {
  let gathered = ""
  let timer: NodeJS.Timeout | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (!gathered) return
    const data = gathered
    gathered = ""
    timer = setTimeout(flush, GATHER_MS)
    send(data)
  }

  return {
    add(data: string) {
      gathered += data
      if (!timer) flush()
    },
    /** Before the exit is told. */
    flush,
  }
}
