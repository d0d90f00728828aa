// For tests of the session engine: the store over an empty database, an instance to run in, and messages to store.
import * as Database from "@zodezidez/core/database"
import * as AppNodeBuilder from "@zodezidez/core/effect/app-node-builder"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { ProjectTable } from "@zodezidez/core/project/sql"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Clock, Duration, Effect, Layer, Logger } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"

export const project = ProjectID.make("project")

export const instance = (directory = "/repo", { worktree = "/repo", id = project } = {}) =>
  ({ directory, worktree, project: { id, worktree, vcs: "git" } }) as InstanceContext

/** The services of a node over a database, empty unless there is a file, that knows the project of `instance`. */
export const withDatabase = <N extends LayerNode.Node>(
  node: N,
  replacements: ReadonlyArray<LayerNode.Replacement> = [],
  path = ":memory:",
) => {
  const file = Layer.fresh(Database.layerFromPath(path))
  const filled = Layer.effectDiscard(
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const row = { id: project, worktree: AbsolutePath.make("/repo"), sandboxes: [] }
      yield* db.insert(ProjectTable).values(row).onConflictDoNothing()
    }),
  ).pipe(Layer.provideMerge(file))
  const services = AppNodeBuilder.build(LayerNode.group([node, Database.node]), [
    [Database.node, filled],
    ...replacements,
  ])
  return Layer.mergeAll(services, Layer.succeed(InstanceRef, instance()), Logger.layer([]))
}

/** Waits of seconds take no more than a moment. */
export const hurried = <A, E, R>(task: Effect.Effect<A, E, R>) =>
  Clock.clockWith((clock) => {
    const sleep: Clock.Clock["sleep"] = (duration) => clock.sleep(Duration.min(duration, Duration.millis(100)))
    return Effect.provideService(task, Clock.Clock, Object.assign(Object.create(clock), { sleep }))
  })

type Fields<T> = Partial<Omit<T, "id" | "sessionID">>

let clock = 0

/** A message of the user with one text; each is a little younger than the one before. */
export const userMessage = (sessionID: SessionID, fields: Fields<V1.User> = {}): V1.User => ({
  id: V1.MessageID.ascending(),
  sessionID,
  role: "user",
  time: { created: ++clock },
  agent: "build",
  model: { providerID: "provider" as never, modelID: "model" as never },
  ...fields,
})

export const assistantMessage = (parent: V1.User, fields: Fields<V1.Assistant> = {}): V1.Assistant => ({
  id: V1.MessageID.ascending(),
  sessionID: parent.sessionID,
  role: "assistant",
  parentID: parent.id,
  time: { created: ++clock },
  mode: "build",
  agent: "build",
  path: { cwd: "/repo", root: "/repo" },
  cost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
  providerID: "provider" as never,
  modelID: "model" as never,
  ...fields,
})

type Content = V1.Part extends infer P ? (P extends V1.Part ? Omit<P, "id" | "sessionID" | "messageID"> : never) : never

export const partOf = ({ id, sessionID }: V1.Info, content: Content) =>
  ({ id: V1.PartID.ascending(), messageID: id, sessionID, ...content }) as V1.Part
