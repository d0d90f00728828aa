// Tells clients that the older part of a conversation has given way to a summary.
import { define, inventory } from "../event.ts"
import { SessionID } from "../session-id.ts"

const Compacted = define({ type: "session.compacted", schema: { sessionID: SessionID } })
export const Event = { Compacted, Definitions: inventory(Compacted) }
