// One provider call with the tool calls that it makes. However it ends, nothing of it is still running afterwards, and
// every tool call has a result: providers refuse a history in which one has none.
import type { LLMError } from "@zodezidez/llm/schema/errors"
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { Cause, Effect, Exit, Fiber, Option, Semaphore, Stream } from "effect"
import { DeclinedError } from "../../permission/errors.ts"
import { RejectedError } from "../../question.ts"
import { FileTurns } from "../../tool/file-turns.ts"
import type { Materialization, SettleInput } from "../../tool/registry.ts"
import type * as FileChanges from "../file-changes.ts"
import type { Publisher } from "./publisher.ts"

export interface Input extends Pick<SettleInput, "sessionID" | "agent" | "room"> {
  readonly stream: Stream.Stream<LLMEvent, LLMError>
  readonly publisher: Publisher
  /** None on an agent's last step. */
  readonly tools: Pick<Materialization, "settle"> | undefined
  /** Whether a failure, or the event of one, may be due to the history. */
  readonly isHistoryRefused: (failure: unknown) => boolean
  /** Called when the provider refuses the request for its history. Tells whether that is shorter now. */
  readonly recover: Effect.Effect<boolean>
  readonly changes: Pick<FileChanges.Following, "reportsOf" | "finish">
}

/** "compacted": nothing was published, and the request is to be made anew. */
export type Outcome = "continue" | "stop" | "compacted"

export const INTERRUPTED = "Tool execution interrupted"
const UNFINISHED = "Provider stream ended without a terminal finish event"
const NO_RESULT = "Provider did not return a tool result"
const BROKEN_CALL =
  "This call was not run, because the answer was cut off or wrote no valid JSON. If it reached the output limit, do the same in several smaller calls."

type Ending = Exit.Exit<unknown, unknown> | undefined

const isRefusal = (exit: Ending) =>
  exit?._tag === "Failure" &&
  exit.cause.reasons.some(
    (it) => Cause.isDieReason(it) && (it.defect instanceof DeclinedError || it.defect instanceof RejectedError),
  )

const messageOf = (cause: Cause.Cause<unknown>) => {
  const failure = Cause.squash(cause)
  return failure instanceof Error ? failure.message : String(failure)
}

export const run = Effect.fnUntraced(function* ({
  stream,
  publisher,
  tools,
  isHistoryRefused,
  recover,
  changes,
  ...caller
}: Input) {
  const scope = yield* Effect.scope
  const lock = Semaphore.makeUnsafe(1)
  /** The publisher notes what it publishes, so an interruption must not come between the two. */
  const locked = <A>(task: Effect.Effect<A>) => Effect.uninterruptible(lock.withPermit(task))
  const tasks: Array<Fiber.Fiber<void, unknown>> = []
  const turns = new FileTurns()
  let overflow: LLMEvent | undefined

  const execute = (call: SettleInput["call"], { settle }: NonNullable<typeof tools>) => {
    // Here, where the calls come in their order.
    const turn = turns.join()
    const run = Effect.uninterruptibleMask(
      Effect.fnUntraced(function* (restore) {
        const { id, name } = call
        const assistantMessageID = yield* publisher.assistantMessageID(id)
        const { outputPaths, ...result } = yield* restore(
          settle({ ...caller, changes: changes.reportsOf(id), turn, assistantMessageID, call }),
        )
        yield* locked(publisher.publish({ type: "tool-result", id, name, ...result }, outputPaths))
      }),
    )
    return Effect.ensuring(run, Effect.sync(turn.end))
  }

  const handle = Effect.fnUntraced(function* (event: LLMEvent) {
    if (overflow || publisher.hasProviderError()) return
    if (event.type === "provider-error" && isHistoryRefused(event) && !publisher.hasAssistantStarted()) {
      overflow = event
      return
    }
    yield* locked(publisher.publish(event))
    if (event.type !== "tool-call" || event.providerExecuted) return
    if (tools) tasks.push(yield* Effect.forkIn(execute(event, tools), scope))
    else yield* locked(publisher.failUnsettledTools("Tools are disabled after the maximum agent steps"))
  })

  const failStep = (message: string, toolMessage: string) =>
    locked(Effect.andThen(publisher.failUnsettledTools(toolMessage, true), publisher.failAssistant(message)))

  return yield* Effect.uninterruptibleMask(
    Effect.fnUntraced(function* (restore): Effect.fn.Return<Outcome, LLMError> {
      const streamed = yield* Effect.exit(restore(Stream.runForEach(stream, handle)))
      yield* locked(publisher.flush())
      const failure = Option.getOrUndefined(Exit.findErrorOption(streamed))
      const isRefused = !publisher.hasAssistantStarted() && isHistoryRefused(overflow ?? failure)
      if (isRefused && (yield* restore(recover))) return "compacted"
      if (overflow) yield* locked(publisher.publish(overflow))

      const brokeOff = Exit.isSuccess(streamed) && !publisher.stepSettlement() && !publisher.hasProviderError()
      if (brokeOff) yield* failStep(UNFINISHED, UNFINISHED)
      if (failure && !publisher.hasProviderError()) yield* failStep(failure.reason.message, NO_RESULT)

      // The model hears of it and can call anew.
      const hasBrokenCall =
        tools !== undefined &&
        failure?.reason._tag === "InvalidProviderOutput" &&
        failure.reason.raw !== undefined &&
        publisher.hasToolInput(failure.reason.raw)

      const waited: Exit.Exit<unknown, unknown> = Exit.hasInterrupts(streamed)
        ? Exit.void
        : yield* Effect.exit(restore(Fiber.joinAll(tasks)))
      // A task that is left would go on writing after it was reported as failed. From here on nobody else publishes.
      yield* Fiber.interruptAll(tasks)
      const settlement = publisher.stepSettlement()
      const isWhole = settlement !== undefined && !publisher.hasProviderError()
      const changed = isWhole || tasks.length > 0 ? yield* changes.finish : {}
      if (tasks.some((task) => isRefusal(task.pollUnsafe()))) {
        yield* publisher.failUnsettledTools(INTERRUPTED)
        return yield* Effect.interrupt
      }
      const isInterrupted = Exit.hasInterrupts(streamed) || Exit.hasInterrupts(waited)
      if (isInterrupted) {
        yield* publisher.failUnsettledTools(INTERRUPTED)
        if (publisher.hasActiveAssistant()) yield* publisher.failAssistant("Provider turn interrupted")
      } else if (Exit.isFailure(waited)) {
        yield* publisher.failUnsettledTools(`Tool execution failed: ${messageOf(waited.cause)}`)
      }

      if (isWhole) {
        yield* publisher.endAssistant({ ...settlement, ...changed })
        yield* publisher.failUnsettledTools(NO_RESULT, true)
      }
      // Such as a call whose input never ended.
      yield* publisher.failUnsettledTools(hasBrokenCall ? BROKEN_CALL : INTERRUPTED)

      if (hasBrokenCall && !isInterrupted) return "continue"
      if (Exit.isFailure(streamed)) return yield* Effect.failCause(streamed.cause)
      if (isInterrupted) return yield* Effect.interrupt
      return isWhole && tasks.length > 0 ? "continue" : "stop"
    }),
  )
}, Effect.scoped)
