// Answers the routes for capabilities, organisations, the tool catalogue, worktrees, all sessions and MCP resources.
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Agent from "../../agent/agent.ts"
import * as BackgroundJob from "../../background/job.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as RuntimeFlags from "../../effect/runtime-flags.ts"
import * as MCP from "../../mcp/index.ts"
import * as Project from "../../project/project.ts"
import * as Session from "../../session/session.ts"
import * as ToolJsonSchema from "../../tool/json-schema.ts"
import * as ToolRegistry from "../../tool/registry.ts"
import * as Worktree from "../../worktree/index.ts"
import { ExperimentalApi } from "../groups/experimental.ts"
import { WorktreeError } from "../groups/experimental-schema.ts"
import { makeConsoleHandlers } from "./console.ts"
import { optionalBody } from "./optional-body.ts"
import { sessionPage } from "./session-page.ts"

type Group = (typeof ExperimentalApi)["groups"]["experimental"]

const createInput = optionalBody(Worktree.CreateInput)

/** A change of a worktree goes on to its end when the client goes away. */
const change = <A>(work: Effect.Effect<A, Worktree.Failure>) =>
  Effect.mapError(
    Effect.uninterruptible(work),
    ({ _tag, message }) => new WorktreeError({ name: _tag, data: { message } }),
  )

/** A subagent that the session waits for. */
const blocks =
  (sessionID: string) =>
  ({ type, status, metadata }: BackgroundJob.Info) =>
    type === "task" && status === "running" && metadata?.parentSessionId === sessionID && metadata.background !== true

/**
 * Runs once, when the group is built. The services are fetched here and shared by the handlers
 * below, while whatever depends on the request, such as the current project or the directory, is
 * asked for inside each handler.
 */
const make = Effect.fnUntraced(function* (handlers: HttpApiBuilder.Handlers.FromGroup<Group>) {
  const agents = yield* Agent.Service
  const flags = yield* RuntimeFlags.Service
  const jobs = yield* BackgroundJob.Service
  const mcp = yield* MCP.Service
  const projects = yield* Project.Service
  const registry = yield* ToolRegistry.Service
  const store = yield* Session.Service
  const worktrees = yield* Worktree.Service
  const consoleHandlers = yield* makeConsoleHandlers

  return handlers
    .handleAll({
      ...consoleHandlers,
      capabilities: Effect.fn("ExperimentalHttpApi.capabilities")(() =>
        Effect.succeed({ backgroundSubagents: flags.experimentalBackgroundSubagents }),
      ),
      tool: Effect.fn("ExperimentalHttpApi.tool")(function* ({ query }) {
        // The catalogue is worked out for the default agent, whatever agent a session of the
        // caller may use. Provider and model come from the query and can change which tools are
        // offered.
        const agent = yield* agents.defaultInfo()
        const tools = yield* registry.tools({ providerID: query.provider, modelID: query.model, agent })
        return tools.map((tool) => ({
          id: tool.id,
          description: tool.description,
          parameters: ToolJsonSchema.fromTool(tool),
        }))
      }),
      toolIDs: Effect.fn("ExperimentalHttpApi.toolIDs")(() => registry.ids()),
      worktree: Effect.fn("ExperimentalHttpApi.worktree")(function* () {
        const { project } = yield* projects.current()
        return yield* projects.sandboxes(project.id)
      }),
      worktreeRemove: Effect.fn("ExperimentalHttpApi.worktreeRemove")(function* ({ payload }) {
        const { project } = yield* projects.current()
        // The record of the sandbox is dropped only after the worktree was removed, so a failed
        // removal leaves it listed. Both steps sit inside `change`, because an interruption
        // between them would leave a record of a worktree that is gone.
        return yield* change(
          Effect.tap(worktrees.remove(payload), () => projects.removeSandbox(project.id, payload.directory)),
        )
      }),
      worktreeReset: Effect.fn("ExperimentalHttpApi.worktreeReset")(({ payload }) => change(worktrees.reset(payload))),
      session: Effect.fn("ExperimentalHttpApi.session")(function* ({ query }) {
        // The header that names a directory narrows nothing: clients send it with every request.
        const directory = query.directory ? yield* InstanceState.directory : undefined
        // `directory` comes after the spread and so replaces the raw value of the query with the
        // instance's directory, or with undefined when the query named none.
        const { sessions, cursor } = yield* sessionPage(store, { ...query, directory })
        // The comparison is with undefined and not a test for truth, so a cursor of 0 would still
        // be sent. Without the header a client knows that this was the last page.
        const headers = cursor === undefined ? {} : { "x-next-cursor": String(cursor) }
        return HttpServerResponse.jsonUnsafe(sessions, { headers })
      }),
      sessionBackground: Effect.fn("ExperimentalHttpApi.sessionBackground")(function* ({ params }) {
        // With the flag off nothing is promoted, and the answer is the same as for a session that
        // waits for nothing.
        if (!flags.experimentalBackgroundSubagents) return false
        // A running task whose metadata names this session as parent is picked. Once its metadata
        // says `background: true` it no longer is, which is why a second request finds nothing.
        const blocking = (yield* jobs.list()).filter(blocks(params.sessionID))
        const promoted = yield* Effect.forEach(blocking, ({ id }) => jobs.promote(id), { concurrency: "unbounded" })
        // A promotion may come back undefined, so finding jobs is not enough for a true answer: at
        // least one must really have been promoted. With no blocking job the list is empty and
        // `some` gives false.
        return promoted.some((job) => job !== undefined)
      }),
      resource: Effect.fn("ExperimentalHttpApi.resource")(() => mcp.resources()),
    })
    .handleRaw(
      "worktreeCreate",
      Effect.fn("ExperimentalHttpApi.worktreeCreate")(function* ({ request }) {
        // The inner `yield*` runs first, so the body is read and decoded before `change` begins.
        // Until then the request can still be interrupted, and a bad body does not turn into a
        // `WorktreeError`.
        return yield* change(worktrees.create(yield* createInput(request)))
      }),
    )
})

/**
 * `make` types its handlers by the same API group, so a route added there needs a handler in
 * `make` to compile.
 */
export const experimentalHandlers = HttpApiBuilder.group(ExperimentalApi, "experimental", make)
