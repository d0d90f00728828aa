import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { SessionID } from "@zodezidez/schema/session-id"
import type { Rule } from "@zodezidez/schema/v1/permission"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { Deferred, Effect, Fiber, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Agent from "../agent/agent.ts"
import * as BackgroundJob from "../background/job.ts"
import * as Config from "../config/config.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import type { PromptInput } from "../session/prompt-input.ts"
import * as Session from "../session/session.ts"
import { assistantMessage, partOf, userMessage, withDatabase } from "../testing/session.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import { fromTool } from "./json-schema.ts"
import type { PromptOps } from "./prompt-ops.ts"
import { TaskTool } from "./task.ts"
import * as Tool from "./tool.ts"

const deny = (permission: string, pattern = "*"): Rule => ({ permission, pattern, action: "deny" })
const allow = (permission: string): Rule => ({ permission, pattern: "*", action: "allow" })
/**
 * It names no model, so the model and variant of the calling message are used.
 */
const general: Agent.Info = { name: "general", mode: "subagent", permission: [], options: {} }

interface World {
  readonly config?: Config.Info
  /**
   * This is the runtime flag that permits background tasks. A call still has to ask for one by its
   * own argument.
   */
  readonly background?: boolean
  /** What a subagent says, or the calling agent when the result of a background task comes. */
  readonly answer?: (input: PromptInput) => Effect.Effect<string>
  /** What the session engine has stored in the answer. */
  readonly error?: SessionV1.Assistant["error"]
}

/**
 * Looks at the first part only, and gives an empty string if that is missing or isn't text.
 */
const text = ({ parts: [part] }: PromptInput) => (part?.type === "text" ? part.text : "")

/** Runs a test in a session whose latest message calls the tool. */
const run = <A, E>(
  { config = {}, background = false, answer = (input) => Effect.succeed(`Did ${text(input)}`), error }: World,
  test: (world: {
    readonly parent: Session.Info
    readonly prompts: ReadonlyArray<PromptInput>
    readonly cancelled: ReadonlyArray<string>
    readonly tool: Tool.ToolInfo
    /**
     * The arguments given replace single defaults, and the context does the same, so a test names
     * only what differs from a plain call.
     */
    readonly call: (
      args?: Record<string, unknown>,
      context?: Partial<Tool.ToolContext>,
    ) => Effect.Effect<Tool.ToolExecuteResult, Error>
  }) => Effect.Effect<A, E, Session.Service | BackgroundJob.Service>,
) => {
  // The test gets these same arrays, and they grow while it runs. That is why a test can wait for
  // their length to change.
  const prompts: Array<PromptInput> = []
  const cancelled: Array<string> = []
  const promptOps: PromptOps = {
    cancel: (id) => Effect.sync(() => void cancelled.push(id)),
    resolvePromptParts: (prompt) => Effect.succeed([{ type: "text", text: prompt }]),
    // Prompts to a subagent and results posted to the parent both pass through here, so an answer
    // function must reckon with both.
    prompt: (input) =>
      Effect.gen(function* () {
        // Recorded before the answer is computed, so that a prompt shows up even if its answer
        // fails or never comes.
        prompts.push(input)
        const info = assistantMessage(userMessage(input.sessionID), error && { error })
        return { info, parts: [partOf(info, { type: "text", text: yield* answer(input) })] }
      }),
  }
  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    // The later rule takes back the denial of edit, so only the one of bash should reach the
    // subagent's session.
    const permission = [deny("edit"), deny("bash"), allow("edit")]
    const parent = yield* sessions.create({ title: "Parent", permission })
    // The tool finds this message by its identifier and takes the model and the variant from it.
    const { info } = yield* sessions.addMessage(assistantMessage(userMessage(parent.id), { variant: "high" }))
    const tool = yield* Effect.flatMap(TaskTool, Tool.init)
    const call = (args = {}, given: Partial<Tool.ToolContext> = {}) =>
      tool.execute(
        { description: "Look around", prompt: "it", subagent_type: "general", ...args },
        toolContext({ sessionID: parent.id, messageID: info.id, extra: { promptOps }, ...given }),
      )
    return yield* test({ parent, prompts, cancelled, tool, call })
  }).pipe(
    Effect.scoped,
    Effect.provide([
      toolServices,
      Layer.mock(Agent.Service, { get: (name) => Effect.succeed(name === "general" ? general : undefined) }),
      Layer.mock(Config.Service, { get: () => Effect.succeed(config) }),
      Layer.succeed(RuntimeFlags.Service, { experimentalBackgroundSubagents: background } as never),
    ]),
    Effect.provide(withDatabase(LayerNode.group([Session.node, BackgroundJob.node]))),
  )
}

/**
 * Throws if the output has no task tag, which fails the test at once.
 */
const idIn = (output: string) => SessionID.make(/<task id="(\w+)"/.exec(output)![1]!)

describe("a task", () => {
  it.live("runs in a session of its own, with the caller's model and denials", () =>
    run({ config: { experimental: { primary_tools: ["bash", "plan_exit"] } } }, ({ call, parent, prompts }) =>
      Effect.gen(function* () {
        const shown: Array<unknown> = []
        const { title, output, metadata } = yield* call(
          {},
          { metadata: (update) => Effect.sync(() => shown.push(update)) },
        )
        const id = idIn(output)
        expect([title, output]).toEqual([
          "Look around",
          `<task id="${id}" state="completed">\n<task_result>\nDid it\n</task_result>\n</task>`,
        ])
        const model = { providerID: "provider", modelID: "model" }
        expect(metadata).toEqual({ parentSessionId: parent.id, sessionId: id, model, truncated: false })
        // The array must match in length as well, so the session is announced exactly once.
        expect(shown).toMatchObject([{ title, metadata: { sessionId: id } }])
        expect(prompts).toMatchObject([{ sessionID: id, agent: "general", model, variant: "high" }])
        // The parent and the primary tools both name bash, yet it is denied once. The title shows
        // the agent behind the description.
        expect(yield* (yield* Session.Service).get(id)).toMatchObject({
          parentID: parent.id,
          title: "Look around (@general subagent)",
          permission: [deny("bash"), deny("todowrite"), deny("task"), deny("plan_exit")],
        })
      }),
    ),
  )

  // A depth of two is needed because the last call comes from the subagent's session, which
  // already has one ancestor.
  it.live("goes on in the session of an earlier one, but in no other", () =>
    run({ config: { subagent_depth: 2 } }, ({ call, parent }) =>
      Effect.gen(function* () {
        const sessions = yield* Session.Service
        const again = (task_id: string, context?: Partial<Tool.ToolContext>) =>
          Effect.map(call({ task_id }, context), ({ output }) => idIn(output))
        const first = idIn((yield* call()).output)
        expect(yield* again(first)).toBe(first)

        const other = yield* sessions.create()
        // The calling session, one without a parent and two names of no session. None of them
        // makes the call fail: each gets a fresh session instead.
        for (const id of [parent.id, other.id, "ses_unknown", "nonsense"]) {
          expect([first, id]).not.toContain(yield* again(id))
        }
        // The tool looks for the calling message in the calling session, so the subagent's session
        // needs an assistant message before it can call. Its own identifier must not let it resume
        // itself.
        const { info } = yield* sessions.addMessage(assistantMessage(userMessage(first)))
        expect(yield* again(first, { sessionID: first, messageID: info.id })).not.toBe(first)
      }),
    ),
  )

  it.live.each<readonly [string, Record<string, unknown>, Partial<Tool.ToolContext>, string]>([
    ["an unknown agent", { subagent_type: "x" }, {}, "Unknown agent type: x is not a valid agent type"],
    [
      "the background, when that is off",
      { background: true },
      {},
      "Background subagents require ZODEZIDEZ_EXPERIMENTAL_BACKGROUND_SUBAGENTS=true",
    ],
    ["an engine that runs no subagents", {}, { extra: {} }, "TaskTool requires promptOps in ctx.extra"],
    ["a user who says no", {}, { ask: () => Effect.fail(new Error("no")) }, "no"],
  ])("fails with %s", ([, args, context, message]) =>
    run({}, ({ call, parent }) =>
      Effect.gen(function* () {
        // Flipping turns the failure into the value, so a call that unexpectedly succeeds fails
        // the test.
        expect((yield* Effect.flip(call(args, context))).message).toBe(message)
        // A call that is turned down leaves no empty session behind.
        expect(yield* (yield* Session.Service).children(parent.id)).toEqual([])
      }),
    ),
  )

  it.live("may not hand on its work beyond the configured depth", () =>
    run({}, ({ call }) =>
      Effect.gen(function* () {
        // The default limit is 1. The parent has no ancestor and may call, but the session made
        // here has one, and 1 >= 1 is refused. No calling message is needed in it, because the
        // depth is checked first.
        const sessionID = idIn((yield* call()).output)
        expect((yield* Effect.flip(call({}, { sessionID }))).message).toBe(
          'Subagent depth limit reached (1). Increase "subagent_depth" to allow nested subagents.',
        )
      }),
    ),
  )

  it.live.each<readonly [NonNullable<World["error"]>, RegExp]>([
    [
      { name: "APIError", data: { message: "Out of credit", isRetryable: false } },
      /^The subagent failed \(task_id: ses_\w+\): Out of credit$/,
    ],
    [{ name: "MessageOutputLengthError", data: {} }, /state="completed">\n<task_result>\nDid it/],
  ])("tells a failed answer from one that was cut short: %j", ([error, expected]) =>
    run({ error }, ({ call }) =>
      Effect.gen(function* () {
        // Puts the message of a failure and the output of a success into one string, so that a
        // single pattern per row also tells which of the two happened.
        const told = yield* Effect.match(call(), {
          onFailure: ({ message }) => message,
          onSuccess: ({ output }) => output,
        })
        expect(told).toMatch(expected)
      }),
    ),
  )

  it.live("fails with its subagent, and stops with its call", () =>
    run({ answer: (input) => (text(input) === "it" ? Effect.die(new Error("broken")) : Effect.never) }, (world) =>
      Effect.gen(function* () {
        const { call, prompts, cancelled } = world
        // The subagent dies with a defect, which the job turns into an ordinary failure of the
        // call with the same message.
        expect((yield* Effect.flip(call())).message).toBe("broken")

        const controller = new AbortController()
        // Forked because this prompt is never answered: only the abort can end the call.
        const waiting = yield* Effect.forkChild(Effect.flip(call({ prompt: "wait" }, { abort: controller.signal })))
        // The first prompt was the broken one. Aborting before the second has arrived would not
        // show that a running subagent is stopped.
        yield* waitFor(() => expect(prompts).toHaveLength(2))
        controller.abort()
        expect((yield* Fiber.join(waiting)).message).toBe("Tool execution aborted")
        const { sessionID } = prompts[1]!
        expect(cancelled).toContain(sessionID)
        // The job has the same identifier as the session, and both have to be stopped: the
        // engine's work and the job that waits for it.
        expect(yield* (yield* BackgroundJob.Service).get(sessionID)).toMatchObject({ status: "cancelled" })
      }),
    ),
  )
})

describe("a task in the background", () => {
  // All prompts share one array, so the session tells those to the parent from those to subagents.
  const posted = (prompts: ReadonlyArray<PromptInput>, { id }: Session.Info) =>
    prompts.filter(({ sessionID }) => sessionID === id)

  it.live("comes back to the caller as a message, whether it works or fails", () =>
    run(
      { background: true, answer: (input) => (text(input) === "it" ? Effect.succeed("ok") : Effect.die("broken")) },
      ({ call, parent, prompts, tool }) =>
        Effect.gen(function* () {
          // The parameter is offered to the model only while the flag is on.
          expect(fromTool(tool)).toHaveProperty("properties.background")
          const { output, metadata } = yield* call({ background: true })
          const id = idIn(output)
          expect(output).toMatch(
            /state="running">\n<summary>Background task started<\/summary>\n<task_result>\nThe task is/,
          )
          expect(metadata).toMatchObject({ background: true, jobId: id })
          // The call has returned by now, so the result arrives on its own time. The fake answer
          // to this posted message dies, since its text isn't "it", but the message was recorded
          // before that.
          yield* waitFor(() => expect(posted(prompts, parent)).toHaveLength(1))
          const result = `<task id="${id}" state="completed">\n<summary>Background task completed: Look around</summary>\n<task_result>\nok\n</task_result>\n</task>`
          expect(posted(prompts, parent)).toMatchObject([
            { agent: "build", variant: "high", parts: [{ type: "text", synthetic: true, text: result }] },
          ])
          // Any prompt other than "it" dies, so this task ends in an error, which is reported in
          // the same way but with the error tag.
          yield* call({ background: true, prompt: "fail" })
          yield* waitFor(() => expect(posted(prompts, parent)).toHaveLength(2))
          expect(text(posted(prompts, parent)[1]!)).toMatch(/failed: Look around<\/summary>\n<task_error>\nbroken\n/)
        }),
    ),
  )

  it.live("may have begun in the foreground, and takes more work", () => {
    // Holds back every answer until it is opened, so that the job is sure to be running when it is
    // promoted and when more work is added.
    const gate = Deferred.makeUnsafe<void>()
    const answer = (input: PromptInput) => Effect.as(Deferred.await(gate), `Did ${text(input)}`)
    return run({ background: true, answer }, ({ call, parent, prompts }) =>
      Effect.gen(function* () {
        const waiting = yield* Effect.forkChild(call())
        // The job can be promoted only once it has started, which the arrival of its prompt shows.
        yield* waitFor(() => expect(prompts).toHaveLength(1))
        const { sessionID } = prompts[0]!
        yield* (yield* BackgroundJob.Service).promote(sessionID)
        expect((yield* Fiber.join(waiting)).output).toContain("Background task started")
        // The same identifier while the job still runs adds to that job, hence "updated" rather
        // than "started".
        expect((yield* call({ task_id: sessionID, prompt: "more" })).output).toContain("Background task updated")
        yield* Deferred.succeed(gate, undefined)
        // Two calls gave work to one job, but a single message reports it, with the answer to the
        // later prompt.
        yield* waitFor(() => expect(posted(prompts, parent)).toHaveLength(1))
        expect(text(posted(prompts, parent)[0]!)).toContain("Did more")
      }),
    )
  })
})
