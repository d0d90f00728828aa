// One turn of a session: takes in the prompts that are due, reads the history, and makes a step of it. Everything is read
// anew from the database, so a drain can stop at any point and the next goes on from there.
import * as LLM from "@zodezidez/llm/llm"
import { isContextOverflowFailure, mayBlameConversationFailure } from "@zodezidez/llm/provider-error"
import * as LLMClient from "@zodezidez/llm/route/client"
import { LLMEvent } from "@zodezidez/llm/schema/events"
import { Message, SystemPart } from "@zodezidez/llm/schema/messages"
import * as Model from "@zodezidez/schema/model"
import * as Provider from "@zodezidez/schema/provider"
import type { SessionDelivery } from "@zodezidez/schema/session-delivery"
import { Effect, Fiber, Latch } from "effect"
import * as Agent from "../../agent.ts"
import * as Config from "../../config.ts"
import * as Database from "../../database.ts"
import * as Event from "../../event.ts"
import * as Location from "../../location.ts"
import * as Snapshot from "../../snapshot.ts"
import * as ReferenceGuidance from "../../system-context/reference-guidance.ts"
import * as SystemContextRegistry from "../../system-context/registry.ts"
import * as SkillGuidance from "../../system-context/skill-guidance.ts"
import * as SystemContext from "../../system-context.ts"
import * as ToolRegistry from "../../tool/registry.ts"
import { soundsTransient } from "../../util/transient-text.ts"
import * as SessionCompaction from "../compaction.ts"
import * as SessionContextEpoch from "../context-epoch.ts"
import * as FileChanges from "../file-changes.ts"
import * as SessionHistory from "../history.ts"
import * as SessionInput from "../input.ts"
import { MAX_STEPS_PROMPT } from "../max-steps.ts"
import type { ID } from "../schema.ts"
import type { Course } from "../standstill.ts"
import * as SessionStore from "../store.ts"
import { follow } from "./course.ts"
import * as SessionRunnerModel from "./model.ts"
import { createLLMEventPublisher } from "./publisher.ts"
import * as Step from "./step.ts"
import { toLLMMessages } from "./to-llm-messages.ts"

export interface Turn {
  readonly sessionID: ID
  /** "queue" takes the oldest queued prompt, and the steers after it. */
  readonly promotion: SessionDelivery | undefined
  /** Counted from 1, and anew after each prompt. */
  readonly step: number
  readonly course: Course
}

/** Each kind happens at most once in a turn: a history that stays too large would be summed up, and paid for, for ever. */
type Compaction = "before request" | "after overflow"

/** Starting Git halts the event loop, and with it a long request that is still being sent. */
const REQUEST_HEAD_START = "50 millis"

/** The share of a model's context that one tool's result may fill. */
const LARGEST_RESULT = 0.25

/** The model that a step names when it fails because there is none to choose. */
const NO_MODEL: Model.Ref = { id: Model.ID.make("none"), providerID: Provider.ID.make("none") }

const promptCacheKey = (sessionID: string) => /^ses_([0-9a-f]{64})$/.exec(sessionID)?.[1] ?? sessionID

export const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* Event.Service
  const llm = yield* LLMClient.Service
  const agents = yield* Agent.Service
  const location = yield* Location.Service
  const registry = yield* ToolRegistry.Service
  const models = yield* SessionRunnerModel.Service
  const store = yield* SessionStore.Service
  const snapshots = yield* Snapshot.Service
  const contexts = yield* SystemContextRegistry.Service
  const skills = yield* SkillGuidance.Service
  const references = yield* ReferenceGuidance.Service
  const compaction = SessionCompaction.make({ events, llm, config: yield* (yield* Config.Service).entries() })

  const getSession = Effect.fn("SessionRunner.getSession")(function* (sessionID: ID) {
    const session = (yield* store.get(sessionID)) ?? (yield* Effect.die(new Error(`Session not found: ${sessionID}`)))
    const place = yield* store.place(session)
    // A session that has moved goes on with the services of its new place.
    const isHere = place?.directory === location.directory && place.workspaceID === location.workspaceID
    return isHere ? session : yield* Effect.interrupt
  })

  const loadSystemContext = (agent: { readonly info: Agent.Info | undefined }) =>
    Effect.suspend(() =>
      Effect.all([contexts.load(), skills.load(agent), references.load()], { concurrency: "unbounded" }),
    ).pipe(Effect.map(SystemContext.combine))

  /** Tells whether there was a prompt. */
  const promote = Effect.fnUntraced(function* ({ sessionID, promotion }: Turn) {
    if (!promotion) return false
    const cutoff = yield* Event.latestSequence(db, sessionID)
    const queued = promotion === "queue" && (yield* SessionInput.promoteNextQueued(db, events, sessionID))
    return (yield* SessionInput.promoteSteers(db, events, sessionID, cutoff)) > 0 || queued
  })

  /** Takes a snapshot while the provider reads the request, and at once for whoever waits for it. */
  const captureMeanwhile = Effect.gen(function* () {
    const wanted = yield* Latch.make()
    const due = Effect.timeoutOption(wanted.await, REQUEST_HEAD_START)
    const taking = yield* Effect.forkChild(Effect.andThen(due, FileChanges.take(snapshots)))
    return Effect.andThen(wanted.open, Fiber.join(taking))
  })

  const attempt = Effect.fn("SessionRunner.runTurn")(function* (turn: Turn, spent: ReadonlySet<Compaction>) {
    const { sessionID } = turn
    const session = yield* getSession(sessionID)
    const agent = yield* agents.select(session.agent)
    const context = loadSystemContext(agent)
    // First, so that a context that can't be made leaves the prompts in the inbox.
    const initialized = yield* SessionContextEpoch.initialize(db, context, sessionID)
    const step = (yield* promote(turn)) ? 1 : turn.step
    const epoch = initialized ?? (yield* SessionContextEpoch.prepare(db, events, context, sessionID))
    const model = yield* Effect.tapError(models.resolve(session), ({ message }) => {
      const failed = { sessionID, agent: agent.id, model: session.model ?? NO_MODEL, snapshot: Effect.undefined }
      return createLLMEventPublisher(events, failed).failAssistant(message)
    })
    const entries = yield* SessionHistory.entriesForRunner(db, sessionID, epoch.baselineSeq)

    const isLastStep = step >= (agent.info?.steps ?? Number.POSITIVE_INFINITY)
    const tools = isLastStep ? undefined : yield* registry.materialize(agent.info?.permissions)
    const messages = toLLMMessages(SessionHistory.messagesOf(entries), model)
    const request = LLM.request({
      model,
      providerOptions: { openai: { promptCacheKey: promptCacheKey(sessionID) } },
      system: [agent.info?.system, epoch.baseline].flatMap((text) => (text ? [SystemPart.make(text)] : [])),
      messages: isLastStep ? [...messages, Message.assistant(MAX_STEPS_PROMPT)] : messages,
      tools: tools?.definitions,
      toolChoice: isLastStep ? "none" : undefined,
    })
    const history = { sessionID, entries, model, request }
    if (!spent.has("before request") && (yield* compaction.compactIfNeeded(history))) {
      return { step, outcome: "before request" } as const
    }

    const taken = yield* captureMeanwhile
    const snapshot = Effect.map(taken, (first) => first?.snapshot)
    const variant = session.model?.variant
    const reference = { id: Model.ID.make(model.id), providerID: Provider.ID.make(model.provider), variant }
    const publisher = createLLMEventPublisher(events, { sessionID, agent: agent.id, model: reference, snapshot })
    follow(turn.course, SessionHistory.messagesOf(entries))
    const standstill = turn.course.standstill()
    if (standstill !== undefined) {
      yield* publisher.failAssistant(standstill)
      return { step, outcome: "stop" } as const
    }
    const hasEarlierTurns = SessionHistory.messagesOf(entries).some(({ type }) => type === "assistant")
    const window = model.route.defaults.limits?.context
    const outcome = yield* Step.run({
      sessionID,
      room: window ? Math.floor(window * LARGEST_RESULT) : undefined,
      agent: agent.id,
      stream: llm.stream(request),
      publisher,
      tools,
      // What earlier turns hold may be refused in words that nobody knows, and would be ever after: that is too much as well.
      isHistoryRefused: (failure) =>
        isContextOverflowFailure(failure) ||
        (hasEarlierTurns &&
          !(LLMEvent.is.providerError(failure) && soundsTransient(failure.message)) &&
          mayBlameConversationFailure(failure, { hasTools: tools !== undefined })),
      recover: spent.has("after overflow") ? Effect.succeed(false) : compaction.compactAfterOverflow(history),
      changes: yield* FileChanges.make(snapshots, taken, publisher.emit),
    })
    return { step, outcome: outcome === "compacted" ? "after overflow" : outcome } as const
  })

  /** Gives the step that the turn ran as, and whether the model has results to look at. */
  return Effect.fnUntraced(function* (first: Turn) {
    const spent = new Set<Compaction>()
    for (let turn = first; ; yield* Effect.yieldNow) {
      const { step, outcome } = yield* attempt(turn, spent)
      if (outcome === "continue" || outcome === "stop") return { step, needsContinuation: outcome === "continue" }
      spent.add(outcome)
      turn = { ...turn, promotion: undefined, step }
    }
  })
})
