// The tool with which the model keeps its todo list, which the user sees as the plan of the current work.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { Effect, Schema } from "effect"
import * as SessionTodo from "../session/todo.ts"
import * as Tool from "./tool.ts"

const Parameters = Schema.Struct({
  todos: Schema.Array(SessionTodo.Todo).annotate({ description: "The updated todo list" }),
})

export const TodoWriteTool = Tool.define(
  "todowrite",
  Effect.gen(function* () {
    const lists = yield* SessionTodo.Service

    const execute = Effect.fn("TodoWriteTool.execute")(function* (
      { todos }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      // Asking comes before the update, so a refusal fails the call here and the stored list stays
      // as it was.
      yield* context.ask({ permission: "todowrite", patterns: ["*"], always: ["*"], metadata: {} })
      yield* lists.update({ sessionID: context.sessionID, todos })
      return {
        title: `${todos.filter(({ status }) => status !== "completed").length} todos`,
        output: JSON.stringify(todos, null, 2),
        metadata: { todos },
      }
    })

    // Read once, when the tool is declared, and not at each call. A file that can't be read makes
    // the declaration die before there is a tool to call.
    const description = readFileSync(join(import.meta.dirname, "todo.txt"), "utf8").trimEnd()
    return { description, parameters: Parameters, execute }
  }),
)
