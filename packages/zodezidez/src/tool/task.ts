// The tool that hands a task to a subagent, which works on it in a session of its own. Each task is a job: the call
// waits for it, or leaves it in the background, from where its result comes to the calling session as a message.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { isDeepStrictEqual } from "node:util"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { optional } from "@zodezidez/schema/base"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Effect, Schema } from "effect"
import * as Agent from "../agent/agent.ts"
import { deriveSubagentSessionPermission, limitsOfCaller, withCallerLimits } from "../agent/subagent-permissions.ts"
import * as BackgroundJob from "../background/job.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Session from "../session/session.ts"
import { fromSchema } from "./json-schema.ts"
import type { PromptOps } from "./prompt-ops.ts"
import { isRefusal, storedRefusal } from "./refusal.ts"
import { BACKGROUND_STARTED, BACKGROUND_UPDATED, renderOutput } from "./task-output.ts"
import * as Tool from "./tool.ts"

/**
 * What the model is shown while background tasks are switched off. Calls are still parsed with the
 * wider schema below, so that one asking for the background anyway reaches the check in execute
 * and gets an error that names the setting.
 */
const Foreground = Schema.Struct({
  description: Schema.String.annotate({ description: "A short (3-5 words) description of the task" }),
  prompt: Schema.String.annotate({ description: "The task for the agent to perform" }),
  subagent_type: Schema.String.annotate({ description: "The type of specialized agent to use for this task" }),
  task_id: optional(
    Schema.String.annotate({
      description:
        "Set this only to resume a previous task: with an earlier task's id, the same subagent session goes on instead of a fresh one",
    }),
  ),
  command: optional(Schema.String.annotate({ description: "The command that triggered this task" })),
})
const Parameters = Schema.Struct({
  ...Foreground.fields,
  background: optional(
    Schema.Boolean.annotate({
      description:
        "Run the agent in the background. You will be notified when it completes; DO NOT sleep, poll or check on its progress",
    }),
  ),
})
type Parameters = typeof Parameters.Type

/**
 * Read once when the module loads. The end is trimmed so that the paragraph on background tasks
 * can follow after exactly one blank line.
 */
const description = readFileSync(join(import.meta.dirname, "task.txt"), "utf8").trimEnd()

const BACKGROUND_DESCRIPTION =
  "With `background` set to true, the agent is launched asynchronously and this tool returns immediately. Foreground is the default: use it when you need the result before you can go on. Use background only for independent work that you can leave alone until it is done. You are notified automatically when the agent finishes."

/** What a subagent is to do, and where. */
interface Task {
  readonly args: Parameters
  readonly context: Tool.ToolContext
  readonly ops: PromptOps
  readonly agent: Agent.Info
  /** The message that holds the call. */
  readonly caller: SessionV1.Assistant
  /**
   * Also the identifier of the job, so that a session has one job at a time and a later call can
   * find it.
   */
  readonly sessionID: SessionID
}

/**
 * An agent's own model wins, and the caller's variant is then dropped, because it was chosen for
 * the caller's model. An agent without a model gets both from the calling message.
 */
const modelOf = ({ agent, caller }: Pick<Task, "agent" | "caller">) => {
  const { modelID, providerID, variant } = caller
  return agent.model ? { model: agent.model } : { model: { modelID, providerID }, variant }
}

/** What others know a call by. */
const metadataOf = (task: Task) => ({
  parentSessionId: task.context.sessionID,
  sessionId: task.sessionID,
  model: modelOf(task).model,
})

/** After these errors, what the subagent has said so far is still its answer. */
const cutShort: ReadonlySet<string> = new Set(["MessageAbortedError", "MessageOutputLengthError"])

/** One run of the subagent, which gives its last words. The session engine stores a provider's failure in the answer. */
const run = Effect.fn("TaskTool.runTask")(function* (task: Task) {
  const { args, context, ops, agent, sessionID } = task
  const parts = yield* ops.resolvePromptParts(args.prompt)
  const messageID = SessionV1.MessageID.ascending()
  const answer = yield* ops.prompt({ sessionID, messageID, ...modelOf(task), agent: Agent.keyOf(agent), parts })
  // Only an assistant's message can carry an error.
  const error = answer.info.role === "assistant" ? answer.info.error : undefined
  if (error && !cutShort.has(error.name)) {
    const isStandstill = error.name === "StandstillError"
    // Updates what is shown of the call before it fails, since a failure carries only its message.
    if (isStandstill)
      yield* context.metadata({ title: args.description, metadata: { ...metadataOf(task), isStandstill } })
    // The identifier is part of the message so that the model can resume the failed task with
    // task_id.
    return yield* Tool.fail(`The subagent failed (task_id: ${sessionID}): ${errorMessage(error)}`)
  }
  // A refusal inside the subagent was stored with the tool call that met it. It is raised again
  // here as a refusal, so that the task does not pass for completed with whatever text came along.
  for (const part of answer.parts) {
    const refusal = part.type === "tool" && part.state.status === "error" && storedRefusal(part.state.metadata)
    if (refusal) return yield* refusal
  }
  // Earlier texts are remarks between tool calls, so the last one counts. An answer without any
  // text gives an empty string.
  return answer.parts.findLast((part) => part.type === "text")?.text ?? ""
})

export const TaskTool = Tool.define(
  "task",
  Effect.gen(function* () {
    const agents = yield* Agent.Service
    const config = yield* Config.Service
    const jobs = yield* BackgroundJob.Service
    const sessions = yield* Session.Service
    const { experimentalBackgroundSubagents } = yield* RuntimeFlags.Service
    // Results of background tasks outlive the calls that started them.
    const scope = yield* Effect.scope

    /** The sessions above one, the nearest first. */
    const ancestorsOf = Effect.fnUntraced(function* (sessionID: SessionID) {
      const ancestors: Array<SessionID> = []
      // Climbs until a session has no parent. For a session C under B under A the list is [B, A],
      // and its length is the depth of C. A session at the top gives an empty list.
      let { parentID } = yield* sessions.get(sessionID)
      while (parentID) {
        ancestors.push(parentID)
        parentID = (yield* sessions.get(parentID)).parentID
      }
      return ancestors
    })

    /** The session of an earlier task. Whatever else is named is not for a subagent to work in. */
    const earlier = Effect.fnUntraced(function* (id: string | undefined, above: ReadonlyArray<SessionID>) {
      // An absent or malformed identifier fails the schema check and counts as none given. The
      // caller's own session and those above it are ruled out because they are at work on the very
      // call being made.
      if (!Schema.is(SessionID)(id) || above.includes(id)) return undefined
      // A session that doesn't exist leads to a fresh one, while other errors still fail the call.
      const session = yield* Effect.catchTag(sessions.get(id), "NotFoundError", () => Effect.undefined)
      // A session without a parent was not made for a subagent, so it is not taken over either.
      return session?.parentID && session
    })

    const create = Effect.fnUntraced(function* (args: Parameters, parentID: SessionID, agent: Agent.Info) {
      const { experimental } = yield* config.get()
      // A parent without rules of its own passes on an empty list.
      const { permission: parent = [] } = yield* sessions.get(parentID)
      return yield* sessions.create({
        parentID,
        title: `${args.description} (@${agent.name} subagent)`,
        agent: Agent.keyOf(agent),
        permission: deriveSubagentSessionPermission({
          parent,
          subagent: agent.permission,
          primaryTools: experimental?.primary_tools ?? [],
        }),
      })
    })

    /** Also an earlier session works for the one who calls now. */
    const assign = Effect.fnUntraced(function* (
      session: Session.Info,
      { sessionID, parentID, agent }: SessionV1.Assistant,
    ) {
      // The answer to a task that the user has given bears the subagent's name.
      const request = yield* sessions.findMessage(sessionID, ({ info }) => info.id === parentID)
      // Falls back to the agent of the calling message if the request isn't found or names none.
      const caller = request?.info.agent ?? agent
      const limits = limitsOfCaller(caller, yield* sessions.get(sessionID), yield* agents.get("plan"))
      const metadata = withCallerLimits(session, limits)
      // Skips the write when nothing changes. Missing metadata counts as an empty object, so a
      // session without limits isn't written to just for that.
      if (isDeepStrictEqual(metadata, session.metadata ?? {})) return
      yield* sessions.setMetadata({ sessionID: session.id, metadata })
    })

    /** Posts the result of a background task into the calling session, which goes on with it. */
    const inject = Effect.fn("TaskTool.injectBackgroundResult")(function* (task: Task, text: string) {
      const { context, caller, ops } = task
      // Read when the result comes, not when the task began, so the message goes to the agent that
      // the session has by then. The calling agent is used if the session names none.
      const { id: sessionID, agent = context.agent } = yield* sessions.get(context.sessionID)
      const { variant } = caller
      yield* ops.prompt({ sessionID, agent, variant, parts: [{ type: "text", synthetic: true, text }] })
    })

    const notify = Effect.fn("TaskTool.notifyBackgroundResult")(function* (task: Task) {
      const { sessionID, args } = task
      const { info } = yield* jobs.wait({ id: sessionID })
      // A cancelled job, or one that is no longer known, is not reported to the caller.
      if (info?.status !== "completed" && info?.status !== "error") return
      const isDone = info.status === "completed"
      const summary = `Background task ${isDone ? "completed" : "failed"}: ${args.description}`
      const text = (isDone ? info.output : info.error) ?? ""
      yield* inject(task, renderOutput({ sessionID, state: info.status, summary, text }))
    })
    // Forked into the tool's own scope, because a fiber of the call would end with it and the
    // result would be lost. A failure to report is only logged, as nobody waits for it.
    const notifyLater = (task: Task) =>
      notify(task).pipe(
        Effect.ignoreCause({ log: "Warn", message: "failed to report a background task" }),
        Effect.forkIn(scope),
      )

    const perform = Effect.fnUntraced(function* (task: Task) {
      const { args, context, ops, sessionID } = task
      const { description: title } = args
      const metadata = metadataOf(task)
      const inBackground = { ...metadata, background: true, jobId: sessionID }
      // Sent before any work starts, so that the subagent's session can be found while it runs.
      yield* context.metadata({ title, metadata })

      const result = (output: string, shown: Tool.Metadata = metadata) => ({ title, output, metadata: shown })
      const running = (summary: string, text: string) =>
        result(renderOutput({ sessionID, state: "running", summary, text }), inBackground)

      // Nothing runs yet: this only describes the work, which is handed either to a running job or
      // to a new one. Interrupting it also cancels the session in the engine.
      const work = Effect.onInterrupt(run(task), () => ops.cancel(sessionID))
      // True if the session's job is still running and has taken on the new work. This has to be
      // tried before starting a job. No further report is set up here, so a job in the background
      // that gets two prompts still posts one message.
      if (yield* jobs.extend({ id: sessionID, run: work })) {
        return running("Background task updated", BACKGROUND_UPDATED)
      }
      // A job begun in the foreground sets up its report when it is promoted, and one that begins
      // in the background does so right after the start.
      yield* jobs.start({
        id: sessionID,
        type: "task",
        title,
        metadata: args.background ? inBackground : metadata,
        run: work,
        onPromote: Effect.andThen(context.metadata({ title, metadata: inBackground }), notifyLater(task)),
      })
      if (args.background) {
        yield* notifyLater(task)
        return running("Background task started", BACKGROUND_STARTED)
      }

      const ended = Effect.map(jobs.wait({ id: sessionID }), ({ info }) => info)
      const stop = Effect.andThen(ops.cancel(sessionID), jobs.cancel(sessionID))
      // The first of two events ends the wait: the job is over, or it was moved to the background.
      // The loser is interrupted, but that ends only the waiting and not the job. If the call
      // itself is aborted, both the engine's session and the job are cancelled.
      const job = yield* Tool.unlessAborted(
        context,
        Effect.onInterrupt(Effect.raceFirst(ended, jobs.waitForPromotion(sessionID)), () => stop),
      )
      // Checked before the status, because a job in the background reports by a message of its own
      // and this call must not give the result as well.
      if (job?.metadata?.background) return running("Background task started", BACKGROUND_STARTED)
      // Passed on as it is instead of as text, so that it can still be recognised as a refusal
      // further up.
      if (isRefusal(job?.failure)) return yield* Effect.fail(job.failure)
      // An empty error text is replaced too, so the model never gets a failure without words.
      if (job?.status === "error") return yield* Tool.fail(job.error || "Task failed")
      if (job?.status === "cancelled") return yield* Tool.fail("Task cancelled")
      return result(renderOutput({ sessionID, state: "completed", text: job?.output ?? "" }))
    })

    const execute = Effect.fn("TaskTool.execute")(function* (args: Parameters, context: Tool.ToolContext) {
      const { description, subagent_type } = args
      // The engine passes these outside the arguments, so the model cannot set them. The extra
      // data may be missing altogether.
      const { bypassAgentCheck, promptOps: ops } = context.extra ?? {}
      if (args.background && !experimentalBackgroundSubagents) {
        return yield* Tool.fail("Background subagents require ZODEZIDEZ_EXPERIMENTAL_BACKGROUND_SUBAGENTS=true")
      }
      const { subagent_depth: limit = 1 } = yield* config.get()
      const ancestors = yield* ancestorsOf(context.sessionID)
      // With the default limit of 1, a session at the top has 0 ancestors and may call, while its
      // subagent has 1 and is refused. A limit of 2 allows one more level, and 0 allows no tasks.
      if (ancestors.length >= limit) {
        return yield* Tool.fail(
          `Subagent depth limit reached (${limit}). Increase "subagent_depth" to allow nested subagents.`,
        )
      }
      if (!bypassAgentCheck) {
        // Comes before the agent is looked up, so the question is asked even for a type that turns
        // out to be unknown.
        yield* context.ask({
          permission: "task",
          patterns: [subagent_type],
          always: ["*"],
          metadata: { description, subagent_type },
        })
      }
      const agent = yield* agents.get(subagent_type)
      if (!agent) return yield* Tool.fail(`Unknown agent type: ${subagent_type} is not a valid agent type`)
      // The whole message is needed later for its model, its variant and the request that it
      // answers.
      const message = yield* sessions.findMessage(context.sessionID, ({ info }) => info.id === context.messageID)
      if (message?.info.role !== "assistant") return yield* Tool.fail("Not an assistant message")
      if (!ops) return yield* Tool.fail("TaskTool requires promptOps in ctx.extra")

      // All checks are done by here. Creating a session any sooner would leave an empty one behind
      // when a call is turned down.
      const known = yield* earlier(args.task_id, [context.sessionID, ...ancestors])
      const session = known ?? (yield* create(args, context.sessionID, agent))
      // Done for new and resumed sessions alike, and before the work starts, so that the subagent
      // runs under the limits of its present caller.
      yield* assign(session, message.info)
      return yield* perform({ args, context, ops, agent, caller: message.info, sessionID: session.id })
    })

    return {
      description: experimentalBackgroundSubagents ? `${description}\n\n${BACKGROUND_DESCRIPTION}` : description,
      parameters: Parameters,
      jsonSchema: fromSchema(experimentalBackgroundSubagents ? Parameters : Foreground),
      execute,
    }
  }),
)
