// Folds a session's events into its messages. It relies on getting each event once, in the order of the log.
import type * as SessionEvent from "@zodezidez/schema/session-event"
import { DateTime, Effect } from "effect"
import type { Adapter } from "./fold/adapter.ts"
import { apply } from "./fold/assistant.ts"

export { type Adapter, database, memory } from "./fold/adapter.ts"

/**
 * Effect.asVoid at the end drops what the branches return, so callers learn only of success or of
 * the adapter's own error E. Times come from the event's timestamp and not from a clock, so
 * folding the same log again gives the same messages.
 */
export const update = Effect.fnUntraced(function* <E>(adapter: Adapter<E>, event: SessionEvent.All) {
  const { type, data, metadata } = event
  const now = DateTime.toEpochMillis(data.timestamp)
  const time = { created: now }
  // It is called apart from its adapter below, so an implementation can't reach its state through
  // `this`.
  const append = adapter.appendMessage

  switch (type) {
    case "session.next.agent.switched":
      return yield* append({ id: data.messageID, type: "agent-switched", metadata, agent: data.agent, time })
    case "session.next.model.switched":
      return yield* append({ id: data.messageID, type: "model-switched", metadata, model: data.model, time })
    case "session.next.prompted":
      return yield* append({ id: data.messageID, type: "user", metadata, ...data.prompt, time })
    case "session.next.context.updated":
      return yield* append({ id: data.messageID, type: "system", text: data.text, time })
    case "session.next.synthetic":
      return yield* append({ id: data.messageID, type: "synthetic", sessionID: data.sessionID, text: data.text, time })
    case "session.next.compaction.ended": {
      const { messageID: id, reason, text: summary, recent } = data
      return yield* append({ id, type: "compaction", metadata, reason, summary, recent, time })
    }

    case "session.next.shell.started": {
      const { messageID: id, callID, command } = data
      return yield* append({ id, type: "shell", metadata, callID, command, output: "", time })
    }
    case "session.next.shell.ended": {
      const shell = yield* adapter.getCurrentShell(data.callID)
      // An end without a matching start changes nothing.
      if (!shell) return
      return yield* adapter.updateShell({ ...shell, output: data.output, time: { ...shell.time, completed: now } })
    }

    case "session.next.step.started": {
      // A step that starts also ends the assistant message that is still open. The lookup comes
      // before the append, so it can't return the message that is about to be added.
      const open = yield* adapter.getCurrentAssistant()
      if (open) yield* adapter.updateAssistant({ ...open, time: { ...open.time, completed: now } })
      const { assistantMessageID: id, agent, model, snapshot: start } = data
      const snapshot = start ? { start } : undefined
      return yield* append({ id, type: "assistant", agent, model, content: [], snapshot, time })
    }

    // These leave the messages as they are. They are listed so that `default` is left with the
    // events that carry an assistantMessageID; a new event type without one fails to compile there
    // until it gets a case.
    case "session.next.moved":
    case "session.next.prompt.admitted":
    case "session.next.tool.input.delta":
    case "session.next.retried":
    case "session.next.compaction.started":
    case "session.next.compaction.delta":
    case "session.next.revert.staged":
    case "session.next.revert.cleared":
    case "session.next.revert.committed":
      return

    default: {
      // An event for an unknown assistant message is dropped without an error.
      const message = yield* adapter.getAssistant(data.assistantMessageID)
      if (message) return yield* adapter.updateAssistant(apply(message, event, now))
    }
  }
}, Effect.asVoid)
