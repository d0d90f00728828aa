// Drives a script's evaluation in the host's only event loop: in short slices, each of which can be cut off, and only
// while there is memory.
import { getHeapStatistics } from "node:v8"
import { type Context, createContext, Script } from "node:vm"
import { Effect } from "effect"
import { LimitError } from "../sizes.ts"
import { type Task, Wait } from "./model.ts"

const SLICE_MS = 10
/** Leaves the engine time to finish what it can't be stopped in, within two seconds. */
const MAX_STEP_MS = 1500
const MAX_CALL_DEPTH = 2000

/** `vm` serves only as a timer that can stop a busy thread. This is all the code that it ever gets. */
const callWork = new Script("work()")
let timerContext: Context | undefined

/** Work that is cut off skips its `finally` blocks, so it must never be Effect's own. */
const withStepLimit = <A>(work: () => A): A => {
  timerContext ??= createContext({ work })
  timerContext.work = work
  try {
    return callWork.runInContext(timerContext, { timeout: MAX_STEP_MS, displayErrors: false })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error
    throw new LimitError(
      `A single step is too slow: parsing, a regular expression or another built-in ran for more than ${MAX_STEP_MS}ms.`,
    )
  } finally {
    timerContext.work = undefined
  }
}

/** The heap may still be full of what an earlier run has dropped, so a run is blamed only once the heap has grown. */
const watchHeap = () => {
  let lowest = getHeapStatistics().used_heap_size
  return () => {
    const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics()
    lowest = Math.min(lowest, used)
    if (used > limit / 2 && used - lowest > limit / 32) {
      throw new LimitError("The data that the script keeps is too large: half of the available memory is in use.")
    }
  }
}

/** Answering a request takes several turns of the event loop, which must not each wait for another long step. */
const giveWay = (overrunMs: number) =>
  Effect.callback<void>((resume) => {
    const goOn = () => resume(Effect.void)
    if (overrunMs > 5 * SLICE_MS) setTimeout(goOn, Math.min(overrunMs, MAX_STEP_MS) / 4)
    else setImmediate(goOn)
  })

export class Slices {
  /** The calls under way, innermost last. */
  readonly #stack: Array<Task> = []
  #deadline = 0
  /** What the innermost task gets when it goes on. */
  #next: unknown
  #isError = false

  readonly isDue = () => performance.now() >= this.#deadline

  /** What the task throws is a defect of the effect. */
  run<A>(task: Task<A>) {
    return Effect.gen({ self: this }, function* () {
      const checkHeap = watchHeap()
      this.#stack.push(task)
      let overrunMs = 0
      while (this.#stack.length > 0) {
        if (this.isDue()) {
          yield* giveWay(overrunMs)
          checkHeap()
          this.#deadline = performance.now() + SLICE_MS
        }
        const waiting = withStepLimit(() => this.#advance())
        overrunMs = performance.now() - this.#deadline
        if (waiting) this.#next = yield* waiting.effect
      }
      if (this.#isError) throw this.#next
      return this.#next as A
    })
  }

  /** Goes on until the slice is used up, the script waits, or it has ended. */
  #advance() {
    const stack = this.#stack
    do {
      try {
        const task = stack[stack.length - 1]!
        const { done, value } = this.#isError ? task.throw(this.#next) : task.next(this.#next)
        this.#resume(done ? value : undefined, false)
        if (done) stack.pop()
        else if (value === undefined || value instanceof Wait) return value
        else if (stack.length < MAX_CALL_DEPTH) stack.push(value)
        else this.#resume(new RangeError("Maximum call stack size exceeded"), true)
      } catch (error) {
        stack.pop()
        this.#resume(error, true)
      }
    } while (stack.length > 0 && !this.isDue())
  }

  #resume(next: unknown, isError: boolean) {
    this.#next = next
    this.#isError = isError
  }
}
