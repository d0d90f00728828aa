import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect } from "effect"
import { expect } from "vitest"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { recordEvents } from "../testing/instance.ts"
import * as SessionTodo from "./todo.ts"

const project = ProjectID.make("project")
const [sessionID, other] = [SessionID.make("ses_1"), SessionID.make("ses_2")]
const todo = (status: string) => ({ content: "Test it", status, priority: "high" })

it.effect("an update replaces the session's list and keeps its order", () => {
  const { published, layer } = recordEvents()
  const graph = LayerNode.compile(LayerNode.group([Database.node, SessionTodo.node]), [
    [EventV2Bridge.node, layer],
    [Database.node, Database.layerFromPath(":memory:")],
  ])
  return Effect.gen(function* () {
    const { db } = yield* Database.Service
    const todos = yield* SessionTodo.Service
    // The project goes in first, since the session rows carry its ID.
    yield* db.insert(ProjectTable).values({ id: project, worktree: AbsolutePath.make("/p"), sandboxes: [] })
    const session = { project_id: project, slug: "s", directory: "/p", title: "t", version: "v" }
    yield* db.insert(SessionTable).values([sessionID, other].map((id) => ({ id, ...session })))

    const lists = [[todo("pending"), todo("completed"), todo("pending")], [todo("completed"), todo("pending")], []]
    yield* todos.update({ sessionID: other, todos: [todo("pending")] })
    // Drops the event of the other session's update. The array is emptied in place because the
    // recording layer keeps writing to it.
    published.length = 0
    for (const list of lists) {
      yield* todos.update({ sessionID, todos: list })
      expect(yield* todos.get(sessionID)).toEqual(list)
    }
    expect(published).toEqual(lists.map((list) => ["todo.updated", { sessionID, todos: list }]))
    // Replacing one session's list, even with nothing, leaves the other's alone.
    expect(yield* todos.get(other)).toHaveLength(1)
  }).pipe(Effect.provide(graph))
})
