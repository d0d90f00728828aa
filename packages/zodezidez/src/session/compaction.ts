// Keeps a session usable when its history no longer fits the model: the older part gives way to a summary that a hidden
// agent writes, and old tool outputs are left out of what the model gets.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { buildPrompt } from "@zodezidez/core/session/summary-prompt"
import { NamedError } from "@zodezidez/core/util/error"
import * as Token from "@zodezidez/core/util/token"
import * as SessionV1 from "@zodezidez/core/v1/session"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Event } from "@zodezidez/schema/v1/session-compaction"
import { Context, Effect, Layer } from "effect"
import * as Agent from "../agent/agent.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Plugin from "../plugin/index.ts"
import * as Provider from "../provider/provider.ts"
import { isAnswer, onlyAccepted } from "./compaction/accepted.ts"
import { retellings } from "./compaction/fit.ts"
import { completedCompactions, type Selection, select, summaryText } from "./compaction/history.ts"
import { prunable } from "./compaction/prune.ts"
import { continuation, findReplay, replayed } from "./compaction/resume.ts"
import { compactionOf, isPrompt } from "./message/history.ts"
import * as MessageV2 from "./message-v2.ts"
import { isCompactionFutile, isOverflow, spare } from "./overflow.ts"
import * as SessionProcessor from "./processor.ts"
import * as Session from "./session.ts"
import { withSessionLock } from "./session-lock.ts"
import { answerTo } from "./turn/answer.ts"

export { Event } from "@zodezidez/schema/v1/session-compaction"
export { PRUNE_MINIMUM, PRUNE_PROTECT } from "./compaction/prune.ts"

const TOOL_OUTPUT_MAX_CHARS = 2000

type History = ReadonlyArray<SessionV1.WithParts>

export interface CreateInput {
  readonly sessionID: SessionID
  readonly agent: string
  readonly model: SessionV1.User["model"]
  /** The session goes on by itself afterwards. */
  readonly auto: boolean
  /** The provider has refused a request. */
  readonly overflow?: boolean | undefined
}

export interface ProcessInput {
  /** The history as the loop has read it. */
  readonly messages: History
  /** The message that asks for the compaction. */
  readonly parentID: SessionV1.MessageID
  readonly sessionID: SessionID
  readonly auto: boolean
  readonly overflow?: boolean | undefined
}

export interface Interface {
  /** Whether a compaction is due after a step that used so many tokens, and would help. */
  readonly isOverflow: (input: {
    readonly tokens: SessionV1.Tokens
    readonly model: Provider.Model
    /** Since the latest compaction. */
    readonly messages: History
  }) => Effect.Effect<boolean>
  /** Asks for a compaction, which the session's loop then carries out. */
  readonly create: (input: CreateInput) => Effect.Effect<void>
  /**
   * Carries out a compaction. One that fails says why on its summary, and isn't asked for any more. Takes the session's
   * lock.
   */
  readonly process: (input: ProcessInput) => Effect.Effect<"continue" | "stop">
  /** Has old tool outputs left out from now on, where the configuration wants that. */
  readonly prune: (input: { readonly sessionID: SessionID }) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionCompaction") {}

const make = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const config = yield* Config.Service
  const events = yield* EventV2Bridge.Service
  const flags = yield* RuntimeFlags.Service
  const plugin = yield* Plugin.Service
  const processors = yield* SessionProcessor.Service
  const providers = yield* Provider.Service
  const sessions = yield* Session.Service

  const estimateFor = (model: Provider.Model) =>
    Effect.fn("SessionCompaction.estimate")((messages: History) =>
      Effect.map(
        MessageV2.toModelMessagesEffect(messages, model),
        (converted) => Token.starts(JSON.stringify(converted)).length,
      ),
    )

  const storeUser = (
    message: Omit<SessionV1.User, "id" | "role" | "time">,
    ...parts: ReadonlyArray<Session.NewPart>
  ) => {
    const id = SessionV1.MessageID.ascending()
    return sessions.addMessage({ ...message, id, role: "user" as const, time: { created: Date.now() } }, parts)
  }

  const storeSummary = Effect.fnUntraced(function* (request: SessionV1.User, model: Provider.ModelRef) {
    const answer = yield* answerTo(request, "compaction", model)
    const summary: SessionProcessor.LiveMessage = { ...answer, summary: true }
    return (yield* sessions.addMessage(summary)).info
  })

  /** Ends the summary for good. Without a `finish` the request would be carried out again by every later run. */
  const giveUp = Effect.fnUntraced(function* (summary: SessionProcessor.LiveMessage, error = summary.error) {
    if (error) summary.error = error
    summary.finish = "error"
    summary.time = { completed: Date.now(), ...summary.time }
    yield* sessions.updateMessage({ ...summary })
    return "stop" as const
  })

  /** Lets the session go on after an automatic compaction. */
  const resume = Effect.fnUntraced(function* (
    request: SessionV1.User,
    replay: SessionV1.WithParts | undefined,
    overflow: boolean,
  ) {
    const { sessionID, agent, model } = request
    if (replay?.info.role === "user") {
      const { agent, model, format, tools, system } = replay.info
      const kept = { agent, model, ...(format && { format }), ...(tools && { tools }), ...(system && { system }) }
      return yield* storeUser({ sessionID, ...kept }, ...replayed(replay))
    }
    const provider = yield* providers.getProvider(model.providerID)
    if (!provider) return
    const { enabled } = yield* plugin.trigger(
      "experimental.compaction.autocontinue",
      {
        sessionID,
        agent,
        model: yield* providers.getModel(model.providerID, model.modelID),
        provider: { source: provider.source, info: provider, options: provider.options },
        message: request,
        overflow,
      },
      { enabled: true },
    )
    if (!enabled) return
    const proceed = Effect.gen(function* () {
      // The next step answers a prompt that has arrived meanwhile.
      const newest = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "user")
      if (newest?.info.id === request.id) {
        yield* storeUser({ sessionID, agent, model }, continuation(overflow, Date.now()))
      }
    })
    yield* withSessionLock(sessionID)(proceed)
  }, Effect.orDie)

  const compact = Effect.fn("SessionCompaction.process")(function* (input: ProcessInput) {
    const { messages, parentID, sessionID, auto, overflow = false } = input
    const index = messages.findLastIndex(({ info }) => info.id === parentID)
    const parent = messages[index]
    if (parent?.info.role !== "user") {
      return yield* Effect.die(new Error(`Compaction parent must be a user message: ${parentID}`))
    }
    const request = parent.info
    const part = compactionOf(parent)

    const agent = yield* agents.get("compaction")
    const chosen = agent?.model ?? request.model
    const model = yield* Effect.result(providers.getModel(chosen.providerID, chosen.modelID))
    if (!agent || model._tag === "Failure") {
      const message = model._tag === "Failure" ? model.failure.message : 'Agent not found: "compaction".'
      const error = new NamedError.Unknown({ message }).toObject()
      yield* events.publish(SessionV1.Event.Error, { sessionID, error })
      return yield* giveUp(yield* storeSummary(request, request.model), error)
    }

    // What came after the request is newer than the summary will be. The next step answers that, and nothing older.
    const before = part ? messages.slice(0, index) : messages
    const replay = overflow && !messages.slice(index + 1).some(isPrompt) ? findReplay(before) : undefined
    const history = replay ? before.slice(0, before.indexOf(replay)) : before
    const completed = completedCompactions(history)
    const hidden = new Set(completed.flatMap(({ userIndex, assistantIndex }) => [userIndex, assistantIndex]))
    const visible = history.filter((_, index) => !hidden.has(index))
    // Whatever a refused request holds may be what was refused, so nothing of it is kept word for word.
    const { head, tail_start_id }: Selection = overflow
      ? { head: visible }
      : yield* select(visible, yield* config.get(), model.success, estimateFor(model.success))

    const given = yield* plugin.trigger("experimental.session.compacting", { sessionID }, { context: [] })
    const prompt = given.prompt ?? buildPrompt({ previousSummary: completed.at(-1)?.summary, context: given.context })
    const isRefused = overflow && (replay !== undefined || head.some(isAnswer))
    const told = isRefused ? onlyAccepted(head) : head
    const copy = { messages: structuredClone(told) as Array<SessionV1.WithParts> }
    yield* plugin.trigger("experimental.chat.messages.transform", {}, copy as never)
    const converted = yield* MessageV2.toModelMessagesEffect(copy.messages, model.success, {
      stripMedia: true,
      toolOutputMaxChars: TOOL_OUTPUT_MAX_CHARS,
    })

    const summary = yield* storeSummary(request, { modelID: model.success.id, providerID: model.success.providerID })
    let refusal: string | undefined
    const summarize = Effect.fnUntraced(function* (content: string, messages: typeof converted = []) {
      const processor = yield* processors.create({ assistantMessage: summary, sessionID, model: model.success })
      const outcome = yield* processor.process({
        user: request,
        agent,
        sessionID,
        tools: {},
        system: [],
        messages: [...messages, { role: "user", content }],
        model: model.success,
      })
      refusal = processor.refusal()
      return outcome
    })
    // A prompt that nothing was done about yet is too large by itself, and its user must hear that.
    const isWorkedOn = visible.some(({ info }) => info.role === "assistant" && info.finish)
    const room = spare({ cfg: yield* config.get(), model: model.success, outputTokenMax: flags.outputTokenMax })
    const isOwnAnswer = (message: SessionV1.WithParts) =>
      isAnswer(message) && message.info.role === "assistant" && message.info.modelID === model.success.id
    const attempts = Effect.gen(function* () {
      const whole = isRefused ? "compact" : yield* summarize(prompt, converted)
      if (whole !== "compact" || !(isRefused || isWorkedOn)) return whole
      for (const text of retellings(converted, room, isRefused && head.some(isOwnAnswer))) {
        const outcome = yield* summarize(`${text}\n\n${prompt}`)
        if (outcome !== "compact") return outcome
      }
      return whole
    })
    const outcome = yield* attempts.pipe(
      // Whoever stops a compaction of their own doesn't want it with the next prompt either.
      Effect.onInterrupt(() => (auto ? Effect.void : giveUp(summary))),
    )

    if (outcome === "compact") {
      const tooLarge = replay
        ? "Conversation history too large to compact - exceeds model context limit"
        : "Session too large to compact - context exceeds model limit even after stripping media"
      // Nobody knows whether the size is what the provider has against a conversation that it accepted before.
      const message = (isRefused && refusal) || tooLarge
      return yield* giveUp(summary, new SessionV1.ContextOverflowError({ message }).toObject())
    }
    if (outcome === "stop") return yield* giveUp(summary)
    const written = yield* Effect.orDie(sessions.findMessage(sessionID, ({ info }) => info.id === summary.id))
    if (!written || !summaryText(written)) {
      // With nothing in its place the conversation would be forgotten.
      const message = "The model has written no summary of the conversation"
      return yield* giveUp(summary, new NamedError.Unknown({ message }).toObject())
    }

    if (part && tail_start_id && part.tail_start_id !== tail_start_id) {
      yield* sessions.updatePart({ ...part, tail_start_id })
    }
    if (auto) yield* resume(request, replay, overflow)
    yield* events.publish(Event.Compacted, { sessionID })
    return outcome
  })

  return Service.of({
    isOverflow: Effect.fn("SessionCompaction.isOverflow")(function* ({ tokens, model, messages }) {
      const limits = { cfg: yield* config.get(), model, outputTokenMax: flags.outputTokenMax }
      return isOverflow({ ...limits, tokens }) && !isCompactionFutile(messages, limits)
    }),

    create: Effect.fn("SessionCompaction.create")(function* ({ sessionID, agent, model, auto, overflow }) {
      const part = { type: "compaction" as const, auto, ...(overflow !== undefined && { overflow }) }
      yield* storeUser({ sessionID, agent, model }, part)
    }),

    process: compact,

    prune: Effect.fn("SessionCompaction.prune")(
      function* ({ sessionID }) {
        if (!(yield* config.get()).compaction?.prune) return
        yield* Effect.logInfo("pruning")
        const { parts, pruned, total } = prunable(yield* sessions.messages({ sessionID }))
        yield* Effect.logInfo("found", { pruned, total })
        if (parts.length === 0) return
        for (const part of parts) {
          const { state } = part
          yield* sessions.updatePart({ ...part, state: { ...state, time: { ...state.time, compacted: Date.now() } } })
        }
        yield* Effect.logInfo("pruned", { count: parts.length })
      },
      Effect.catchTag("NotFoundError", () => Effect.void),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Agent.node,
    Config.node,
    EventV2Bridge.node,
    Plugin.node,
    Provider.node,
    RuntimeFlags.node,
    Session.node,
    SessionProcessor.node,
  ],
})
export const use = serviceUse(Service)
