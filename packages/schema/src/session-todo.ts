// The agent's list of what it still has to do in a session. The descriptions tell the model, through the todo tool,
// which words to use; nothing enforces them.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"
import { SessionID } from "./session-id.ts"

export const Todo = Schema.Struct({
  content: Schema.String.annotate({ description: "Brief description of the task" }),
  status: Schema.String.annotate({
    description: "Current status of the task: pending, in_progress, completed, cancelled",
  }),
  priority: Schema.String.annotate({ description: "Priority level of the task: high, medium, low" }),
}).annotate({ identifier: "Todo" })
export type Todo = typeof Todo.Type

const Updated = define({ type: "todo.updated", schema: { sessionID: SessionID, todos: Schema.Array(Todo) } })
export const Event = { Updated, Definitions: inventory(Updated) }
