// The work of a session: step after step, until everything that the user has asked for has its answer.
import * as Database from "@zodezidez/core/database"
import { Course } from "@zodezidez/core/session/standstill"
import { AbortedError, StandstillError } from "@zodezidez/core/v1/session"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Cause, Context, Effect } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Snapshot from "../../snapshot/index.ts"
import type { PromptOps } from "../../tool/prompt-ops.ts"
import * as Abandoned from "../abandoned.ts"
import * as SessionCompaction from "../compaction.ts"
import * as MessageV2 from "../message-v2.ts"
import * as SessionReminders from "../reminders.ts"
import * as SessionRevert from "../revert.ts"
import type { Loop } from "../runner.ts"
import * as Session from "../session.ts"
import { withSessionLock } from "../session-lock.ts"
import * as SessionStatus from "../status.ts"
import { type Answer, answerTo, giveUp } from "./answer.ts"
import type { Choice } from "./choice.ts"
import { follow } from "./course.ts"
import { findOrphan, inTurns, isAnswered, isNewer } from "./progress.ts"
import * as Step from "./step.ts"
import * as Subtask from "./subtask.ts"
import * as Title from "./title.ts"

interface Run {
  readonly sessionID: SessionID
  /** To be run before each look at the history. */
  readonly reading: Effect.Effect<void>
  /** The answer with which the run before this one has ended. */
  readonly ended: V1.MessageID | undefined
  /** How often there was something to do. */
  passes: number
  /** How many answers the model has begun, without those that were refused for the size of the history. */
  steps: number
  readonly course: Course
  /** Asked for together with one that has run. The history no longer shows them as pending. */
  readonly subtasks: Array<V1.SubtaskPart>
  readonly relay: Step.Step["relay"]
  /** What is being answered. */
  prompt?: V1.User
  /** The assistant message that the running step writes. */
  answer?: Answer
}

type Outcome = Step.Outcome

export const make = Effect.fnUntraced(function* (choice: Choice, promptOps: () => PromptOps) {
  const compaction = yield* SessionCompaction.Service
  const events = yield* EventV2Bridge.Service
  const reverts = yield* SessionRevert.Service
  const sessions = yield* Session.Service
  const status = yield* SessionStatus.Service
  const services = yield* Effect.context<Database.Service | Session.Service | Snapshot.Service>()
  const withStore = Effect.provideContext(Context.pick(Database.Service, Session.Service, Snapshot.Service)(services))
  const ensureTitle = yield* Title.make
  const remind = yield* SessionReminders.make
  const runStep = yield* Step.make
  const runSubtask = yield* Subtask.make(choice, promptOps)
  const scope = yield* Effect.scope
  const inBackground = (task: Effect.Effect<unknown, unknown>, failure: string) =>
    Effect.forkIn(Effect.ignoreCause(task, { log: "Error", message: failure }), scope)

  /** The newest answer; for a session without one, its newest message. */
  const lastAssistant = Effect.fnUntraced(function* (sessionID: SessionID) {
    const answer = yield* sessions.findMessage(sessionID, ({ info }) => info.role !== "user")
    const last = answer ?? (yield* sessions.messages({ sessionID, limit: 1 }))[0]
    return last ?? (yield* Effect.die(new Error("Impossible")))
  }, Effect.orDie)

  const begin = Effect.fnUntraced(function* (run: Run, answer: Answer, parts?: ReadonlyArray<Session.NewPart>) {
    run.answer = answer
    const stored = yield* sessions.addMessage(answer, parts)
    answer.time = stored.info.time
    return stored.parts
  })

  /** Ends a run whose steps bring nothing new any more. */
  const stopShort = Effect.fnUntraced(function* (answer: Answer, message: string): Effect.fn.Return<Outcome> {
    const { sessionID, time } = answer
    const error = new StandstillError({ message }).toObject()
    answer.time = { ...time, completed: Date.now() }
    yield* sessions.updateMessage({ ...answer, error })
    yield* events.publish(V1.Event.Error, { sessionID, error })
    return "break"
  })

  /** What to do next; nothing when everything is done. A new answer is stored before any further prompt can be. */
  const findWork = Effect.fnUntraced(function* (run: Run): Effect.fn.Return<Effect.Effect<Outcome> | undefined> {
    const { sessionID, ended } = run
    yield* run.reading
    // Its rules may have changed since the step before.
    const session = yield* Effect.orDie(sessions.get(sessionID))
    const stored = yield* withStore(MessageV2.filterCompactedEffect(sessionID))
    const history = run.passes === 0 ? yield* withStore(Abandoned.settle(stored)) : stored
    const latest = MessageV2.latest(history)
    const { user, assistant, finished, tasks } = latest
    if (!user) return yield* Effect.die(new Error("No user message found in stream. This should never happen."))

    const hasEnded = assistant !== undefined && assistant.id === ended && !isNewer(history, user, assistant)
    if (run.subtasks.length === 0 && (hasEnded || isAnswered(history, latest))) {
      const orphan = findOrphan(history, latest)
      const about = { "session.id": sessionID }
      if (orphan) {
        const { messageID, tool, callID } = orphan
        yield* Effect.logWarning("loop exit with orphaned interrupted tool", { ...about, messageID, tool, callID })
      }
      yield* Effect.logInfo("exiting loop", about)
      return undefined
    }

    run.prompt = user
    run.passes++
    const isFirst = run.passes === 1
    if (isFirst) {
      yield* inBackground(ensureTitle({ session, model: user.model, history }), "failed to generate title")
    }
    const model = yield* choice.getModel(user.model, sessionID)

    // Between subtasks and a compaction, what was asked for last decides.
    const last = tasks.at(-1)
    if (last?.type === "subtask") run.subtasks.push(...tasks.filter((task) => task.type === "subtask"))
    const task = last?.type === "compaction" ? last : run.subtasks.shift()
    if (task?.type === "subtask") {
      run.relay.closing = undefined
      const answer = yield* answerTo(user, task.agent, task.model)
      const [call] = yield* begin(run, answer, [Subtask.callOf(task)])
      return runSubtask({ task, user, session, history, answer, call: call as V1.ToolPart })
    }
    if (task) {
      const { messageID: parentID, auto, overflow } = task
      // Also where it fails: a prompt that came after the request still waits for its answer.
      return Effect.as(compaction.process({ messages: history, parentID, sessionID, auto, overflow }), "continue")
    }
    if (finished && !finished.summary) {
      if (yield* compaction.isOverflow({ tokens: finished.tokens, model, messages: history })) {
        return Effect.as(compaction.create({ sessionID, agent: user.agent, model: user.model, auto: true }), "continue")
      }
    }

    const agent = yield* choice.getAgent(sessionID, user.agent)
    follow(run.course, history)
    const standstill = run.course.standstill()
    if (standstill !== undefined) {
      const answer = yield* answerTo(user, Agent.keyOf(agent))
      yield* begin(run, answer)
      return stopShort(answer, standstill)
    }
    const reminded = yield* remind({ messages: inTurns(history), agent, session })
    const answer = yield* answerTo(user, Agent.keyOf(agent))
    yield* begin(run, answer)
    const { relay, course } = run
    const isLast = run.steps + 1 >= (agent.steps ?? Number.POSITIVE_INFINITY)
    const step = { session, user, answer, agent, model, history: reminded, isFirst, isLast, relay, course }
    return Effect.map(runStep({ ...step, promptOps: promptOps() }), (outcome) => {
      if (outcome !== "again") run.steps++
      return outcome
    })
  })

  /** While there is no answer that could say so, or clients would wait for one. */
  const tellOfStop = (sessionID: SessionID) =>
    events.publish(V1.Event.Error, { sessionID, error: new AbortedError({ message: "Aborted" }).toObject() })

  const pass = Effect.fnUntraced(function* (run: Run) {
    const { sessionID } = run
    yield* status.set(sessionID, { type: "busy" })
    yield* Effect.logInfo("loop", { "session.id": sessionID, step: run.passes })
    const work = yield* Effect.onInterrupt(withSessionLock(sessionID)(findWork(run)), () => tellOfStop(sessionID))
    return work ? yield* work : "break"
  })

  /** Work goes on from where the user has taken the session back to. */
  const open = Effect.fnUntraced(function* (sessionID: SessionID) {
    yield* reverts.cleanup(yield* Effect.orDie(sessions.get(sessionID)))
  })

  /** The loop of one run. Run again for a prompt that was stored after its last read, it skips what it has answered. */
  const run = (sessionID: SessionID): Loop<V1.WithParts, never> => {
    let ended: V1.MessageID | undefined
    return Effect.fn("SessionPrompt.run")(function* (reading) {
      yield* withSessionLock(sessionID)(open(sessionID))
      const course = new Course()
      const run: Run = { sessionID, reading, ended, passes: 0, steps: 0, subtasks: [], relay: {}, course }
      // However it ends, nothing that was begun stays open. A failure before that gets an answer, too, for the reason.
      const close = Effect.fnUntraced(function* (cause: Cause.Cause<never>) {
        const { prompt, answer } = run
        const isBegun = answer !== undefined && answer.time.completed === undefined
        if (prompt && !isBegun && !Cause.hasInterruptsOnly(cause)) {
          yield* begin(run, yield* answerTo(prompt, prompt.agent))
        }
        if (run.answer) yield* giveUp(sessions, run.answer, cause)
      })
      while ((yield* Effect.onError(pass(run), close)) !== "break");
      yield* inBackground(compaction.prune({ sessionID }), "failed to prune tool outputs")
      const last = yield* lastAssistant(sessionID)
      ended = last.info.id
      return last
    })
  }

  return { run, lastAssistant, tellOfStop }
})
