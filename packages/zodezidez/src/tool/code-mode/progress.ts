// Shows a script's calls on the running tool part. Each update stores the whole list, so updates are few and small.
import type { Hooks } from "@zodezidez/codemode/tool-runtime"
import { isRecord } from "@zodezidez/llm/utils/record"
import { Effect, Latch } from "effect"

const PUBLISH_INTERVAL_MS = 250
const MAX_SHOWN_INPUT = 2000

export interface DisplayedCall {
  readonly tool: string
  readonly status: "running" | "completed" | "error"
  readonly input?: object
}

export const shownInput = (input: unknown) => {
  if (input == null || (isRecord(input) && Object.keys(input).length === 0)) return undefined
  const json = JSON.stringify(input)
  if (json.length > MAX_SHOWN_INPUT) return { input: `${json.slice(0, MAX_SHOWN_INPUT).toWellFormed()}...` }
  // A copy: plugins may still change what is sent.
  return JSON.parse(isRecord(input) ? json : `{"input":${json}}`) as object
}

/** When the scope closes, the last state has been published. */
export const trackCalls = Effect.fnUntraced(function* (
  publish: (calls: ReadonlyArray<DisplayedCall>) => Effect.Effect<void>,
) {
  const calls: Array<DisplayedCall> = []
  const changed = yield* Latch.make()
  const flush = Effect.suspend(() => (changed.closeUnsafe() ? publish([...calls]) : Effect.void))

  yield* Effect.addFinalizer(() => flush)
  yield* changed.await.pipe(
    Effect.andThen(Effect.uninterruptible(flush)),
    Effect.andThen(Effect.sleep(PUBLISH_INTERVAL_MS)),
    Effect.forever,
    Effect.forkScoped,
  )

  const show = (index: number, call: () => DisplayedCall) =>
    Effect.suspend(() => {
      calls[index] = call()
      return Effect.asVoid(changed.open)
    })
  const hooks: Hooks = {
    onToolCallStart: ({ index, name, input }) =>
      show(index, () => {
        const shown = shownInput(input)
        return { tool: name, status: "running", ...(shown && { input: shown }) }
      }),
    onToolCallEnd: ({ index, outcome }) =>
      show(index, () => ({ ...calls[index]!, status: outcome === "success" ? "completed" : "error" })),
  }
  return { calls: calls as ReadonlyArray<DisplayedCall>, hooks }
})
