// Holds a terminal back while the page has not drawn what it was sent. Otherwise a flood of output would queue up in
// the page, and Ctrl+C would show seconds late.
import type { Terminal } from "./contract.ts"

/** In characters that the page has not acknowledged. The gap keeps a flood from pausing at every chunk. */
export const PAUSE_AT = 256 * 1024
const RESUME_AT = PAUSE_AT / 2

export function createFlowControl(terminal: Pick<Terminal, "pause" | "resume">) {
  let waiting = 0
  let isPaused = false

  const acknowledged = (characters: number) => {
    // A late acknowledgement may be for an earlier terminal of the same id.
    waiting = Math.max(0, waiting - characters)
    if (!isPaused || waiting > RESUME_AT) return
    isPaused = false
    terminal.resume()
  }

  return {
    sent(characters: number) {
      waiting += characters
      if (isPaused || waiting < PAUSE_AT) return
      isPaused = true
      terminal.pause()
    },
    acknowledged,
    /** Before the terminal is killed: one that is paused may never report its end. */
    release: () => acknowledged(waiting),
  }
}
