// A wait for time limits on commands. Timers also count the hours in which a laptop has slept, and its commands with it:
// one that had just begun would be ended as soon as the lid is opened.
import { Effect } from "effect"

/** The most that a sleep takes from the time. */
const STEP_MS = 1000

/** Ends when this process has been awake for so many milliseconds. */
export const awakeFor = Effect.fnUntraced(function* (milliseconds: number) {
  for (let left = milliseconds; left > 0; left -= STEP_MS) yield* Effect.sleep(Math.min(left, STEP_MS))
})
