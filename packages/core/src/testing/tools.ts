// A project with the real tools and permissions, two sessions, and a user who answers what a test tells them to.
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Envelope } from "@zodezidez/schema/event"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Layer, Queue } from "effect"
import * as Agent from "../agent.ts"
import * as Database from "../database.ts"
import * as LayerNode from "../effect/layer-node.ts"
import * as Event from "../event.ts"
import * as PermissionSaved from "../permission/saved.ts"
import * as Permission from "../permission.ts"
import { ProjectTable } from "../project/sql.ts"
import * as Question from "../question.ts"
import { SessionTable } from "../session/sql.ts"
import * as SessionTodo from "../session/todo.ts"
import * as Skill from "../skill.ts"
import { type Reports, unfollowed } from "../snapshot/step-changes.ts"
import * as ApplicationTools from "../tool/application-tools.ts"
import * as BuiltInTools from "../tool/built-in.ts"
import { FileTurns } from "../tool/file-turns.ts"
import * as ToolOutputStore from "../tool/output-store.ts"
import * as ToolRegistry from "../tool/registry.ts"
import { servicesAt } from "./services.ts"

/**
 * Builds the services of a location over a fresh temporary folder and an in-memory database, then
 * hands a test the means to call tools there. A call goes through `settle` to the materialized
 * registry; the permission requests it raises come back as events, which one listener records,
 * queues and, unless told otherwise, answers. The agent's rules are set and the listener is in
 * place before the tools are materialized, so no call can come ahead of them. The recorded arrays,
 * the queue and the set of written paths are shared by all calls of one project.
 */
export const [sessionID, otherSessionID] = [SessionID.make("ses_1"), SessionID.make("ses_2")]

/**
 * With the effect alone it covers every action on every resource.
 */
export const rule = (effect: Permission.Effect, action = "*", resource = "*") => ({ action, resource, effect })

type Files = Readonly<Record<string, string | Uint8Array>>

export const folderWith = (files: Files = {}) => {
  // The system's temporary folder may itself be reached through a link; with the real path, a test
  // can compare paths with those that tools resolve.
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "tools-")))
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(directory, name)), { recursive: true })
    writeFileSync(join(directory, name), content)
  }
  return directory
}

const services = LayerNode.group([
  ...([Database.node, Event.node, Agent.node, Skill.node, PermissionSaved.node, Permission.node] as const),
  ...([Question.node, SessionTodo.node, ApplicationTools.node, ToolOutputStore.node, ToolRegistry.node] as const),
  BuiltInTools.node,
])

/**
 * The project's row goes in first, since both sessions carry its id.
 */
const addSessions = Effect.fnUntraced(function* (directory: string) {
  const { db } = yield* Database.Service
  const project_id = ProjectID.global
  yield* db.insert(ProjectTable).values({ id: project_id, worktree: AbsolutePath.make(directory), sandboxes: [] })
  const row = { project_id, directory, slug: "slug", title: "Title", version: "local" }
  yield* db.insert(SessionTable).values([sessionID, otherSessionID].map((id) => ({ id, ...row })))
})

interface Options {
  /** Of the default agent. Without them it asks for everything. */
  readonly rules?: Permission.Ruleset
  /** To every permission request, at once; "none" leaves them pending. */
  readonly answer?: Permission.Reply | "none"
}

export const project = Effect.fnUntraced(function* (files: Files = {}, { rules = [], answer = "once" }: Options = {}) {
  const directory = folderWith(files)
  // The services live as long as the scope of the effect that calls `project`, so a test has to
  // stay within that scope while it uses them.
  const context = yield* Layer.build(
    servicesAt(directory, services, [Database.node, Database.layerFromPath(":memory:")]),
  )
  return yield* Effect.gen(function* () {
    yield* addSessions(directory)
    const [permission, registry] = [yield* Permission.Service, yield* ToolRegistry.Service]
    // Replaces the permissions of the default agent, the one in whose name `caller` makes its
    // calls.
    yield* (yield* Agent.Service).transform((agents) =>
      agents.update(Agent.defaultID, (agent) => Object.assign(agent, { permissions: rules })),
    )
    const events: Array<Envelope> = []
    const asked: Array<Permission.Request> = []
    const requests = yield* Queue.unbounded<any>()
    yield* (yield* Event.Service).listen((event) => {
      events.push(event)
      // Matches by suffix, so that questions land in the same queue as permission requests, in the
      // order in which they are asked.
      if (event.type.endsWith(".v2.asked")) Queue.offerUnsafe(requests, event.data)
      // As a listener that writes to a client would.
      if (event.type !== Permission.Event.Asked.type) return Effect.yieldNow
      const request = event.data as Permission.Request
      asked.push(request)
      // The reply is given inside the listener, so a test with an answer needn't act while its
      // call runs. A reply that fails is a defect, not an error that the test could mistake for
      // the tool's.
      return answer === "none" ? Effect.void : Effect.orDie(permission.reply({ requestID: request.id, reply: answer }))
    })
    const step = yield* registry.materialize()
    // Starts as an empty set, which means that nothing was changed, unlike undefined.
    let written: Set<string> | undefined = new Set()
    const changes: Reports = {
      ...unfollowed,
      wrote: (...paths) => paths.forEach((path) => void written?.add(path)),
      running: (work) => {
        // Work reported this way may change files that nobody names, so the set is given up for
        // good: later calls of `wrote` add nothing, and `written()` stays undefined.
        written = undefined
        return unfollowed.running(work)
      },
    }
    const caller = { sessionID, agent: Agent.defaultID, assistantMessageID: "msg_1", changes }
    const turns = new FileTurns()
    /** All calls are of one answer. */
    const settle = (name: string, input: unknown, { settle } = step) => {
      // Joined when `settle` is called, not when its effect runs, so turns follow the order of the
      // calls even if the effects then run concurrently. Such an effect must be run, because only
      // that ends the turn, whether the call succeeds, fails or is interrupted.
      const turn = turns.join()
      return Effect.ensuring(settle({ ...caller, turn, call: { id: "call_1", name, input } }), Effect.sync(turn.end))
    }

    return {
      directory,
      context,
      permission,
      registry,
      step,
      /** The files that the calls so far have changed; undefined once there may be any others. */
      written: () => written,
      events,
      asked,
      settle,
      /** Waits for the next permission request or question. */
      nextRequest: Queue.take(requests),
      /** What the model is given. */
      call: (name: string, input: unknown) => Effect.map(settle(name, input), ({ result }): any => result.value),
      /** The permission requests so far, each as its action and its resources. */
      requested: () => asked.map(({ action, resources }) => [action, ...resources].join(" ")),
      path: (name: string) => join(directory, name),
      read: (name: string) => readFileSync(join(directory, name), "utf8"),
    }
  }).pipe(Effect.provideContext(context))
})
