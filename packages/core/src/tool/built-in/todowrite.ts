// The tool that replaces the session's todo list.
import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Permission from "../../permission.ts"
import * as SessionTodo from "../../session/todo.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"

/**
 * Serves as both input and output, so the list handed back has the same shape as the list that
 * came in.
 */
const Todos = Schema.Array(SessionTodo.Todo)

const make = Effect.gen(function* () {
  const { update } = yield* SessionTodo.Service
  const approval = yield* Approval.make

  return Tool.make({
    description:
      "Create and maintain a structured task list for the current coding session. Use it to track progress during multi-step work, and keep the statuses current.",
    input: Schema.Struct({ todos: Todos.annotate({ description: "The updated todo list" }) }),
    output: Schema.Struct({ todos: Todos }),
    toModelOutput: ({ output }) => Tool.text(JSON.stringify(output.todos, ["content", "status", "priority"], 2)),
    reportsWrites: true,
    execute: ({ todos }, context) =>
      Effect.gen(function* () {
        yield* approval.ask(context, { action: "todowrite", resources: ["*"], save: ["*"] })
        // Reached after approval, so a refusal leaves the stored list as it was. A defect in
        // `update` is turned into an ordinary failure, which `Tool.orFail` below then words for
        // the model.
        yield* Effect.catchDefect(update({ sessionID: context.sessionID, todos }), Effect.fail)
        return { todos }
      }).pipe(Tool.orFail("Unable to update todos")),
  })
})

export const node = makeLocationNode({
  name: "tool/todowrite",
  layer: Tools.registered("todowrite", make),
  deps: [Tools.node, Permission.node, SessionTodo.node],
})
