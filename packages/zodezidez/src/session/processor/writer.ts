// Writes the events of a model call down as the parts of its message.
import type { Course } from "@zodezidez/core/session/standstill"
import type { Taken } from "@zodezidez/core/snapshot/step-changes"
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { isRecord } from "@zodezidez/llm/utils/record"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { PartID } from "@zodezidez/schema/v1/session"
import { Effect, type Scope } from "effect"
import * as Image from "../../image/image.ts"
import type * as Permission from "../../permission/index.ts"
import type * as Plugin from "../../plugin/index.ts"
import type * as Provider from "../../provider/provider.ts"
import type * as Snapshot from "../../snapshot/index.ts"
import { isRefusal } from "../../tool/refusal.ts"
import type * as Truncate from "../../tool/truncate.ts"
import type * as LLM from "../llm.ts"
import type * as Session from "../session.ts"
import { getUsage } from "../store/usage.ts"
import type * as SessionSummary from "../summary.ts"
import * as Blocks from "./blocks.ts"
import * as HalfAnswer from "./half-answer.ts"
import * as LoopGuard from "./loop-guard.ts"
import type { LiveMessage } from "./record.ts"
import * as StepSnapshots from "./step-snapshots.ts"
import * as ToolCalls from "./tool-calls.ts"
import { omittedNote, toolResultOutput } from "./tool-output.ts"

export interface Services {
  readonly images: Image.Interface
  readonly permissions: Permission.Interface
  readonly plugin: Plugin.Interface
  readonly session: Session.Interface
  readonly snapshots: Snapshot.Interface
  readonly summaries: SessionSummary.Interface
  readonly truncate: Truncate.Interface
  /** For work that goes on when the step has ended. */
  readonly scope: Scope.Scope
  /** The stored parts of a message. */
  readonly partsOf: (messageID: SessionV1.MessageID) => Effect.Effect<ReadonlyArray<SessionV1.Part>>
}

type Event<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>

interface Surroundings {
  readonly model: Provider.Model
  /** The snapshot with which the step before has ended. */
  readonly closing: Taken | undefined
  readonly course: Course
  /** For the results of the calls. */
  readonly room: Truncate.Room
}

export const make = Effect.fnUntraced(function* (
  services: Services,
  message: LiveMessage,
  { model, closing, course, room }: Surroundings,
) {
  const { images, plugin, session, summaries, truncate, scope } = services
  const { id: messageID, sessionID } = message
  const calls = ToolCalls.make(session, message)
  const blocks = Blocks.make(session, plugin, message)
  const snapshots = StepSnapshots.make(services, message, closing)
  const guardAgainstLoops = LoopGuard.make(services, message, course)
  const ids = () => ({ id: PartID.ascending(), sessionID, messageID })
  const store = () => session.updateMessage({ ...message })

  let wasRejected = false
  let isOver = false

  const finishStep = Effect.fnUntraced(function* ({ reason, usage, providerMetadata }: Event<"step-finish">) {
    const current = yield* snapshots.finish
    yield* blocks.finishReasoning
    const { cost, tokens } = getUsage({ model, usage: usage ?? {}, metadata: providerMetadata })
    message.finish = reason
    message.cost += cost
    message.tokens = tokens
    yield* session.updatePart({
      ...ids(),
      type: "step-finish",
      reason,
      ...(current && { snapshot: current }),
      tokens,
      cost,
    })
    yield* store()
    yield* snapshots.storePatches
    const summarize = summaries.summarize({ sessionID, messageID: message.parentID })
    yield* Effect.forkIn(Effect.ignoreCause(summarize, { log: "Warn", message: "failed to summarize turn" }), scope)
  })

  const assertToolsAllowed = (name: string) =>
    message.summary ? Effect.fail(new Error(`Tool call not allowed while generating summary: ${name}`)) : Effect.void

  const startToolCall = Effect.fnUntraced(function* (event: Event<"tool-call">, { agent }: LLM.StreamInput) {
    const { id, name, providerMetadata } = event
    yield* assertToolsAllowed(name)
    yield* calls.ensureToolCall(event)
    yield* snapshots.opened
    const input = isRecord(event.input) ? event.input : { value: event.input }
    yield* calls.updateToolCall(id, (part) => {
      const executed = part.metadata?.providerExecuted ? { providerExecuted: true } : undefined
      const running = part.state.status === "running" ? part.state : { time: { start: Date.now() } }
      const { metadata: _, ...others } = part
      return {
        ...others,
        tool: name,
        state: { ...running, status: "running", input },
        ...((providerMetadata || executed) && { metadata: { ...providerMetadata, ...executed } }),
      }
    })
    yield* Effect.catchTags(ToolCalls.awaitAnswer(calls.updateToolCall, id)(guardAgainstLoops(name, input, agent)), {
      PermissionRejectedError: refuse(id),
      PermissionCorrectedError: refuse(id),
    })
  })

  /** A call that the user refuses before it has begun. The rest of the answer is not wanted either. */
  const refuse = (callID: string) => (error: Error) => {
    isOver = true
    // As after any refused call. Without a reason the answer would count as one that is still to come.
    message.finish = "tool-calls"
    return failToolCall(callID, error)
  }

  /** The attachment in a size that the model takes, or nothing when there is no way to get it there. */
  const fit = (attachment: SessionV1.FilePart): Effect.Effect<SessionV1.FilePart | undefined> =>
    attachment.mime.startsWith("image/")
      ? Effect.catch(images.normalize(attachment), (error) =>
          Effect.succeed(error instanceof Image.ResizerUnavailableError ? attachment : undefined),
        )
      : Effect.succeed(attachment)

  const finishToolCall = Effect.fnUntraced(function* (event: Event<"tool-result">) {
    if (event.result.type === "error") return yield* failToolCall(event.id, event.result.value)
    const { attachments = [], ...result } = yield* truncate.fit(toolResultOutput(event), room)
    const fitting = (yield* Effect.forEach(attachments, fit)).filter((attachment) => attachment !== undefined)
    const output = result.output + omittedNote(attachments.length - fitting.length)
    yield* calls.completeToolCall(event.id, { ...result, output, attachments: fitting })
  })

  const failToolCall = Effect.fnUntraced(function* (callID: string, error: unknown) {
    if ((yield* calls.failToolCall(callID, error)) && isRefusal(error)) wasRejected = true
  })

  const write = (event: LLMEvent, input: LLM.StreamInput): Effect.Effect<unknown, unknown> => {
    switch (event.type) {
      case "text-start":
      case "reasoning-start":
        return blocks.start(event)
      case "text-delta":
      case "reasoning-delta":
        return blocks.append(event)
      case "text-end":
      case "reasoning-end":
        return blocks.end(event)
      case "tool-input-start":
        return Effect.andThen(assertToolsAllowed(event.name), calls.ensureToolCall(event))
      case "tool-call":
        return startToolCall(event, input)
      case "tool-result":
        return finishToolCall(event)
      case "tool-error":
        return failToolCall(event.id, event.error ?? new Error(event.message))
      case "provider-error":
        return Effect.fail(new Error(event.message))
      case "step-start":
        return snapshots.start
      case "step-finish":
        return finishStep(event)
      default:
        return Effect.void
    }
  }

  /** Removes what an attempt has written that came to nothing. */
  const discard = Effect.gen(function* () {
    yield* snapshots.opened
    calls.forget()
    blocks.forget()
    for (const { id: partID } of yield* services.partsOf(messageID)) {
      yield* session.removePart({ sessionID, messageID, partID })
    }
  })
  const attempts = HalfAnswer.make(write, discard)

  return {
    write: attempts.write,
    updateToolCall: calls.updateToolCall,
    completeToolCall: calls.completeToolCall,
    changesOf: snapshots.reportsOf,
    closing: snapshots.closing,
    /** The user has refused something that a tool asked for. */
    wasRejected: () => wasRejected,
    /** No more of the answer is wanted. */
    isOver: () => isOver,

    /** Keeps what an attempt has brought, until the next one brings more. */
    brokeOff: Effect.andThen(blocks.close, Effect.sync(attempts.brokeOff)),

    /** Keeps what is there, and completes the message. */
    close: Effect.gen(function* () {
      yield* blocks.close
      yield* calls.close
      // After the tools, which may change files until they have stopped.
      yield* snapshots.storePatches
      message.time = { ...message.time, completed: Date.now() }
      yield* store()
    }),
  }
})
