// Waits for one event on the bus of the process.
import { Effect } from "effect"
import { type Frame, GlobalBus } from "../bus/global.ts"

export interface WaitInput {
  readonly fn: (frame: Frame) => boolean
  /** In milliseconds. */
  readonly timeout: number
  readonly signal?: AbortSignal | undefined
}

export const waitEvent = ({ fn, timeout, signal }: WaitInput) =>
  Effect.callback<void, unknown>((resume) => {
    const aborted = () => Effect.fail(signal?.reason ?? new Error("Request aborted"))
    if (signal?.aborted) return resume(aborted())

    const leave = () => {
      GlobalBus.off("event", onFrame)
      clearTimeout(timer)
      signal?.removeEventListener("abort", onAbort)
    }
    const end = (outcome: Effect.Effect<void, unknown>) => {
      leave()
      // The waiter goes on after the sender, which may be in the middle of a commit.
      resume(Effect.andThen(Effect.yieldNow, outcome))
    }
    const onFrame = (frame: Frame) => {
      try {
        if (fn(frame)) end(Effect.void)
      } catch (error) {
        end(Effect.fail(error))
      }
    }
    const onAbort = () => end(aborted())
    const timer = setTimeout(() => end(Effect.fail(new Error("Timed out waiting for global event"))), timeout)
    GlobalBus.on("event", onFrame)
    signal?.addEventListener("abort", onAbort, { once: true })
    return Effect.sync(leave)
  })

/** Listens from now on, and gives the task to join. */
export const listenFor = (input: WaitInput) => Effect.forkScoped(waitEvent(input), { startImmediately: true })
