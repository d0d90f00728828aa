// The definitions with which stored session events are read back. A durable event that is published must be in here.
import { durable } from "./event.ts"
import * as SessionEvent from "./session-event.ts"
import * as SessionV1 from "./v1/session.ts"

/** For the event log: the durable events of both session engines. */
export const Durable = durable([...SessionV1.Event.Definitions, ...SessionEvent.DurableDefinitions])

/** For a session's own history: the same without the first generation's events. */
export const SessionDurable = {
  definitions: durable(SessionEvent.DurableDefinitions),
  schema: SessionEvent.Durable,
}
