// Announces that a user ran a slash command in a session.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"
import { SessionID } from "./session-id.ts"
import { MessageID } from "./v1/part.ts"

export const Executed = define({
  type: "command.executed",
  schema: { name: Schema.String, sessionID: SessionID, arguments: Schema.String, messageID: MessageID },
})
export const Definitions = inventory(Executed)
