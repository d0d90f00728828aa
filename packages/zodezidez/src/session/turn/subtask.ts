// Runs a task that the user has given to a subagent, as if the model had called the task tool.
import { unfollowed } from "@zodezidez/core/snapshot/step-changes"
import * as V1 from "@zodezidez/schema/v1/session"
import { Cause, Effect, Result } from "effect"
import { SecureRandom } from "effect/crypto"
import type * as Agent from "../../agent/agent.ts"
import * as Permission from "../../permission/index.ts"
import * as Plugin from "../../plugin/index.ts"
import type { PromptOps } from "../../tool/prompt-ops.ts"
import { isRefusal } from "../../tool/refusal.ts"
import * as ToolRegistry from "../../tool/registry.ts"
import type { ToolExecuteResult } from "../../tool/tool.ts"
import { currentRules } from "../current-rules.ts"
import { completedState, failedState, placeFiles } from "../processor/tool-output.ts"
import * as Session from "../session.ts"
import { withSessionLock } from "../session-lock.ts"
import type { Answer } from "./answer.ts"
import { attempt, reasonOf } from "./attempt.ts"
import type { Choice } from "./choice.ts"

const TASK = "task"

export interface Input {
  readonly task: V1.SubtaskPart
  /** The newest message of the user. */
  readonly user: V1.User
  readonly session: Session.Info
  readonly history: ReadonlyArray<V1.WithParts>
  readonly answer: Answer
  /** The running call on the answer. */
  readonly call: V1.ToolPart
}

/**
 * Both the stored call and the run take their arguments from here, so what the session shows and
 * what the tool gets start out alike. The key command is left out, not set to undefined, when the
 * task has none.
 */
const argumentsOf = ({ prompt, description, agent, command }: V1.SubtaskPart) => ({
  prompt,
  description,
  subagent_type: agent,
  ...(command !== undefined && { command }),
})

/** The call that stands for a task. */
export const callOf = (task: V1.SubtaskPart): Session.NewPart => ({
  type: "tool",
  callID: SecureRandom.ulidUnsafe(),
  tool: TASK,
  state: { status: "running", input: argumentsOf(task), time: { start: Date.now() } },
})

/**
 * Takes promptOps as a function and calls it when a task is executed, not when the handler is
 * made. The returned handler yields "break" after a refusal and "continue" otherwise, while a
 * failure outside the tool and its hooks is recorded and then passed on to the caller.
 */
export const make = Effect.fnUntraced(function* (choice: Choice, promptOps: () => PromptOps) {
  const permissions = yield* Permission.Service
  const plugin = yield* Plugin.Service
  const registry = yield* ToolRegistry.Service
  const sessions = yield* Session.Service

  return Effect.fn("SessionPrompt.handleSubtask")(function* (input: Input) {
    const { task, user, session, history, answer } = input
    const { id: sessionID } = session
    const { id: messageID } = answer
    const ids = { sessionID, messageID }
    const args = argumentsOf(task)
    // Holds the newest stored form of the call. Its status decides below whether the call may
    // still be changed, so each write has to go through update, which replaces it.
    let call = input.call
    const about = { tool: TASK, sessionID, callID: call.callID }

    const update = Effect.fnUntraced(function* (state: V1.ToolState) {
      call = yield* sessions.updatePart({ ...call, state })
    })

    /** Completes the answer whatever the call came to, so that the session can go on. */
    const finish = Effect.fnUntraced(function* (settle: (running: V1.ToolStateRunning, end: number) => V1.ToolState) {
      // Changes the caller's answer in place and stores a copy. The answer is written before the
      // call is settled, and the two writes are uninterruptible together, so a cancelled run can't
      // stop between them and leave the call running.
      answer.finish = "tool-calls"
      answer.time = { ...answer.time, completed: Date.now() }
      yield* sessions.updateMessage({ ...answer })
      // A settled call keeps its state. If complete has run and adding the summary request then
      // fails, fail comes through here as well, and the call stays completed.
      if (call.state.status === "running") yield* update(settle(call.state, Date.now()))
    }, Effect.uninterruptible)

    // Both ways of ending build the new state from the running one, which finish passes in, so
    // neither can be applied to a call that has already ended.
    const fail = (error: unknown) => finish((running, end) => failedState(running, error, end))
    const complete = (result: ToolExecuteResult) =>
      finish((running, end) => completedState(running, placeFiles(result, ids), end))

    const execute = Effect.fnUntraced(function* (abort: AbortSignal, agent: Agent.Info) {
      const { callID } = call
      // The hook receives the very object that the tool is called with below, so a change made in
      // place reaches the tool. The input stored on the running call is a separate object and
      // doesn't follow.
      yield* plugin.trigger("tool.execute.before", about, { args })
      const { task: tool } = yield* registry.named()
      return yield* tool.execute(args, {
        ...ids,
        ...{ callID, agent: task.agent, abort, messages: history },
        extra: { bypassAgentCheck: true, promptOps: promptOps() },
        // Progress is merged into the running state. A report that arrives after the call has been
        // settled is dropped, or it would write over the final state.
        metadata: (shown) => (call.state.status === "running" ? update({ ...call.state, ...shown }) : Effect.void),
        changes: unfollowed,
        // The rules are looked up for each request and not once per run, so a change of the rules
        // during a long task counts from the next question on.
        ask: (request) =>
          Effect.flatMap(currentRules(sessions, sessionID, agent), (rules) =>
            permissions.ask({ ...request, sessionID, tool: { messageID, callID }, ...rules }, abort),
          ),
      })
    })

    const run = Effect.gen(function* () {
      // Where the user has named something that is not there, the whole run ends with that.
      if (task.model) yield* choice.getModel(task.model, sessionID)
      // The lookups of model and agent stand outside the Effect.result below. Their failure skips
      // both the tool and the after hook, is recorded by onError, and reaches the caller.
      const agent = yield* choice.getAgent(sessionID, task.agent)

      // A failure is kept as a value here, so that the after hook still runs when the tool has
      // failed. The hook then gets undefined in place of a result.
      const executed = yield* Effect.result(attempt((abort) => execute(abort, agent)))
      const result = Result.getOrUndefined(executed)
      const after = plugin.trigger("tool.execute.after", { ...about, args }, result)
      const told = yield* Effect.result(attempt(() => after))
      // The tool's own failure comes first in the list, so it is the one reported when the hook
      // fails too. A failing hook alone also turns a finished task into a failed call.
      const failed = [executed, told].find(Result.isFailure)
      if (failed) {
        const error = reasonOf(failed.failure)
        const { agent, description } = task
        yield* Effect.logError("subtask execution failed", { error, agent, description })
        // A refusal is handed on as it is, while other failures become text. Only a refusal ends
        // the turn: after any other failure the model goes on and sees the failed call.
        const isRefused = isRefusal(failed.failure)
        yield* fail(isRefused ? failed.failure : `Tool execution failed: ${error}`)
        if (isRefused) return "break"
      } else if (result) yield* complete(result)
      // A task without a command needs nothing more. One that came from a command gets a further
      // user message, also when its tool has failed without a refusal.
      if (task.command === undefined) return "continue"

      const { agent: name, model } = user
      // Takes agent and model from the user's newest message and not from the task, so the work
      // goes on with those the user had chosen.
      const request: V1.User = {
        ...{ id: V1.MessageID.ascending(), sessionID, role: "user", agent: name, model },
        time: { created: Date.now() },
      }
      // The text is marked synthetic, so hasAnswered and the title code don't take it for
      // something the user has asked.
      const text = "Summarize the task tool output above and continue with your task."
      yield* withSessionLock(sessionID)(sessions.addMessage(request, [{ type: "text", synthetic: true, text }]))
      return "continue"
    })
    // Covers what run doesn't handle itself: failed lookups, defects, a failed write and
    // interruption. A cause made up of interrupts alone is recorded as "Cancelled"; as soon as
    // anything else is in it, its reason is given. The original cause still goes on to the caller.
    return yield* Effect.onError(run, (cause) =>
      Cause.hasInterruptsOnly(cause)
        ? fail("Cancelled")
        : fail(`Tool execution failed: ${reasonOf(Cause.squash(cause))}`),
    )
  })
})
