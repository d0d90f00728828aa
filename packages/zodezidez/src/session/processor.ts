// Turns one model call into the stored parts of one assistant message. A call that fails is made again where that may
// help; whatever it ends with, the message says so.

import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Course } from "@zodezidez/core/session/standstill"
import type { Reports, Taken } from "@zodezidez/core/snapshot/step-changes"
import { errorFormat, errorMessage } from "@zodezidez/core/util/error-format"
import { mayBlameConversation } from "@zodezidez/core/util/refusal"
import * as SessionV1 from "@zodezidez/core/v1/session"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Cause, Context, Effect, Layer, Stream } from "effect"
import * as Config from "../config/config.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Image from "../image/image.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import type * as Provider from "../provider/provider.ts"
import * as Snapshot from "../snapshot/index.ts"
import * as Truncate from "../tool/truncate.ts"
import { BrokenAnswer } from "./llm/middleware.ts"
import { mapExecute } from "./llm/tool-runs.ts"
import * as LLM from "./llm.ts"
import * as MessageV2 from "./message-v2.ts"
import { isCompactionFutile, isJustCompacted, isOverflow, spare } from "./overflow.ts"
import type { LiveMessage, ToolOutput } from "./processor/record.ts"
import * as Writer from "./processor/writer.ts"
import * as SessionRetry from "./retry.ts"
import * as Session from "./session.ts"
import * as SessionStatus from "./status.ts"
import * as SessionSummary from "./summary.ts"
import { hasAnswered } from "./turn/underway.ts"

export type { LiveMessage, ToolOutput } from "./processor/record.ts"

/** What the session's loop does next: another step, nothing more, or a compaction and then another step. */
export type Outcome = "continue" | "stop" | "compact"

/** The processor of one message. */
export interface Handle {
  /** The record that was given to `create`. */
  readonly message: LiveMessage
  /** Stores what `change` makes of the call's part. Nothing happens for a call that is unknown or settled. */
  readonly updateToolCall: (
    callID: string,
    change: (part: SessionV1.ToolPart) => SessionV1.ToolPart,
  ) => Effect.Effect<SessionV1.ToolPart | undefined>
  /** Stores the result of a call that still runs. */
  readonly completeToolCall: (callID: string, output: ToolOutput) => Effect.Effect<void>
  /** Where the tool of a call tells what it changes. The step's patches list nothing else. */
  readonly changesOf: (callID: string) => Reports
  /** For the next step of the run, once this one is over. */
  readonly closing: () => Taken | undefined
  /** The provider's words, when it has refused the conversation. */
  readonly refusal: () => string | undefined
  /** Makes the model call, again and again where a failure allows it. Failures end up on the message. Called once. */
  readonly process: (input: LLM.StreamInput) => Effect.Effect<Outcome>
}

export interface CreateInput {
  /** Must have been stored. */
  readonly assistantMessage: LiveMessage
  readonly sessionID: SessionID
  readonly model: Provider.Model
  /** Of the step before, in the same run. It spares this one a snapshot. */
  readonly closing?: Taken | undefined
  /** What the steps before have come to, in the same turn. */
  readonly course?: Course | undefined
}

export interface Interface {
  readonly create: (input: CreateInput) => Effect.Effect<Handle>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionProcessor") {}

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const database = yield* Database.Service
  const events = yield* EventV2Bridge.Service
  const llm = yield* LLM.Service
  const status = yield* SessionStatus.Service
  const read = Effect.provideService(Database.Service, database)
  const services: Writer.Services = {
    images: yield* Image.Service,
    permissions: yield* Permission.Service,
    plugin: yield* Plugin.Service,
    session: yield* Session.Service,
    snapshots: yield* Snapshot.Service,
    summaries: yield* SessionSummary.Service,
    truncate: yield* Truncate.Service,
    scope: yield* Effect.scope,
    partsOf: (messageID) => read(MessageV2.parts(messageID)),
  }

  const create = Effect.fn("SessionProcessor.create")(function* (input: CreateInput) {
    const { assistantMessage: message, sessionID, model } = input
    const { providerID } = model
    const about = { "session.id": sessionID, messageID: message.id }
    const { closing, course = new Course() } = input
    const room = new Truncate.Room(spare({ cfg: yield* config.get(), model }), 0.5)
    const writer = yield* Writer.make(services, message, { model, closing, course, room })
    const history = read(MessageV2.filterCompactedEffect(sessionID))
    let aborted = false
    let needsCompaction = false
    let hasRunTool = false
    let hasTools = false
    let refusal: string | undefined
    /** The answer has brought more than its start. */
    let hasBegun = false

    const parse = (failure: unknown) => MessageV2.fromError(failure, { providerID, aborted })

    /**
     * A conversation may be refused for what its earlier turns hold, in words that nobody knows, and would be ever after. It
     * is too much for the provider then, whatever that means, and a summary takes its place.
     */
    const understand = Effect.fnUntraced(function* (error: SessionV1.AssistantError) {
      if (hasBegun || !SessionV1.APIError.isInstance(error) || SessionRetry.retryable(error, providerID)) return error
      const { message: words, statusCode = 0, responseBody } = error.data
      if (!mayBlameConversation(statusCode, responseBody ?? words, { hasTools })) return error
      const isEarlier = ({ info }: SessionV1.WithParts) => info.role === "assistant" && info.id !== message.id
      if (!message.summary && !(yield* history).some(isEarlier)) return error
      return new SessionV1.ContextOverflowError({ message: words, responseBody }).toObject()
    })

    /** A subagent's turn is a part of its caller's. */
    const isUnderway = Effect.fnUntraced(function* (id: SessionID): Effect.fn.Return<boolean> {
      if (hasAnswered(yield* read(MessageV2.filterCompactedEffect(id)), providerID)) return true
      const { parentID } = yield* Effect.orDie(services.session.get(id))
      return parentID !== undefined && (yield* isUnderway(parentID))
    })

    /** Ends the message with an error, unless a compaction can help. */
    const halt = Effect.fn("SessionProcessor.halt")(function* (failure: unknown) {
      yield* Effect.logError("process", { ...about, error: errorMessage(failure), stack: errorFormat(failure) })
      const error = yield* understand(parse(failure))
      const isOverflowing = SessionV1.ContextOverflowError.isInstance(error)
      if (isOverflowing) refusal = error.data.message
      if (isOverflowing && (message.summary || (yield* mayCompact))) needsCompaction = true
      else {
        message.error = error
        if (isOverflowing) message.finish = "error"
      }
      yield* events.publish(SessionV1.Event.Error, { sessionID, error })
      if (!needsCompaction) yield* status.set(sessionID, { type: "idle" })
    })

    /** A request that is refused right after a compaction would be refused after the next one too. */
    const mayCompact = Effect.gen(function* () {
      const { compaction } = yield* config.get()
      return compaction?.auto !== false && !isJustCompacted(yield* history)
    })

    const fillsContext = Effect.gen(function* () {
      const limits = { cfg: yield* config.get(), model }
      if (message.summary || !isOverflow({ ...limits, tokens: message.tokens })) return false
      return !isCompactionFutile(yield* history, limits)
    })

    const process = Effect.fn("SessionProcessor.process")(function* (input: LLM.StreamInput) {
      yield* Effect.logInfo("process", about)
      const { experimental } = yield* config.get()
      const tools = mapExecute(input.tools, (execute) => (args, options) => {
        hasRunTool = true
        return execute(args, options)
      })

      hasTools = Object.keys(tools).length > 0
      const attempt = Effect.gen(function* () {
        // The tool must not run again. What it did stays, and the next step sees it.
        if (hasRunTool) return
        hasBegun = false
        yield* status.set(sessionID, { type: "busy" })
        yield* Stream.runForEachWhile(llm.stream({ ...input, tools }), (event) =>
          Effect.gen(function* () {
            hasBegun ||= event.type !== "step-start"
            // A fault of our own tells nothing of the answer.
            yield* Effect.tapError(writer.write(event, input), () =>
              Effect.sync(() => {
                hasBegun &&= event.type === "provider-error"
              }),
            )
            if (event.type === "step-finish") needsCompaction = yield* fillsContext
            return !needsCompaction && !writer.isOver()
          }),
        )
      }).pipe(
        // Whatever went wrong, in the call or in the handling of its events, is one failure.
        Effect.catchCause((cause) =>
          Cause.hasInterruptsOnly(cause) ? Effect.interrupt : Effect.fail(Cause.squash(cause)),
        ),
        Effect.mapError((failure) => {
          if (!(failure instanceof BrokenAnswer)) return failure
          hasBegun = true
          return failure.cause
        }),
        Effect.tapError(() => writer.brokeOff),
      )

      const set = (retry: SessionRetry.Status) => status.set(sessionID, { type: "retry", ...retry })
      yield* attempt.pipe(
        Effect.retry(SessionRetry.reconnection({ parse, isUnderway: isUnderway(sessionID), set })),
        Effect.retry(SessionRetry.policy({ provider: providerID, parse, hasBegun: () => hasBegun, set })),
        // Also while it waits for the next attempt.
        Effect.onInterrupt(() => {
          aborted = true
          return message.error ? Effect.void : halt(new DOMException("Aborted", "AbortError"))
        }),
        Effect.catch(halt),
        Effect.ensuring(writer.close),
      )

      if (writer.wasRejected() && experimental?.continue_loop_on_deny !== true) return "stop"
      if (needsCompaction) return "compact"
      return message.error ? "stop" : "continue"
    })

    const { updateToolCall, completeToolCall, changesOf } = writer
    const handle = {
      message,
      updateToolCall,
      completeToolCall,
      changesOf,
      closing: writer.closing,
      refusal: () => refusal,
      process,
    }
    return handle satisfies Handle
  })

  return Service.of({ create })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Config.node,
    Database.node,
    EventV2Bridge.node,
    Image.node,
    LLM.node,
    Permission.node,
    Plugin.node,
    Session.node,
    SessionStatus.node,
    SessionSummary.node,
    Snapshot.node,
    Truncate.node,
  ],
})
