// The road of a message event without the controllers around it: router, overlay and reducer on one running chat.
// Plain TypeScript, so it also runs in Node.
import { ChatPresentation } from "../chat-state/chat-presentation.ts"
import { LiveMessageReducer } from "../chat-state/live/live-message-reducer.ts"
import type { PresentedMessage } from "../chat-state/presented-message.ts"
import { RunEventRouter } from "../chat-state/run-event-router.ts"
import { workspace } from "./records.ts"
import type { ChatEvent } from "./scripted-agent.ts"

/**
 * An event given to `push` goes to the router, which offers it to `applyMessageEvent`; from there
 * it reaches the presentation and then the reducer. Tests read the outcome from `chat.messages`
 * and `settledCompactions`.
 */
export function createLiveChat(messages: PresentedMessage[] = []) {
  const ref = { workspace, sessionID: "a" }
  const presentation = new ChatPresentation()
  const settledCompactions: string[] = []
  // The router and the reducer share this one object. It stores no list: reads and writes of
  // `messages` go to the presentation, so a list replaced by the reducer is what the presentation
  // holds at the next event.
  const chat = {
    ...ref,
    destroyed: false,
    opening: false,
    get messages() {
      return presentation.messages(ref)
    },
    set messages(list) {
      presentation.replace(ref, list)
    },
  }
  chat.messages = messages

  const reducer = new LiveMessageReducer({
    list: chat,
    run: { running: true, pendingAssistantMessageID: "" },
    entry: (messageID) => presentation.entry(ref, messageID),
    canCreateAssistantMessage: () => true,
    registerBlock: (block) => block,
    onCompactionSettled: (messageID) => settledCompactions.push(messageID),
  })
  // Stands in for the router's other outcomes, which leave no trace here.
  const ignore = () => {}
  const router = new RunEventRouter({
    chat,
    completedSessionID: () => "",
    compacting: () => false,
    knownSubtask: () => false,
    // The presentation comes first and may refuse an event. The reducer then never sees it, and
    // the router is told so by the result.
    applyMessageEvent(event) {
      const accepted = presentation.apply(event)
      if (accepted) reducer.apply(event)
      return accepted
    },
    reconnectEventStream: ignore,
    disposeInstance: ignore,
    settleSession: ignore,
    failSessionSettlement: ignore,
    followRevert: ignore,
    updateContext: ignore,
    startAssistant: ignore,
    reconcileCompaction: ignore,
    queueSubtaskEvent: ignore,
    handleRuntimeEvent: ignore,
  })

  function push(...events: ChatEvent[]) {
    // `ChatEvent` leaves out the fields that name a chat, so `ref` supplies them and each event
    // belongs to chat "a".
    for (const event of events) router.handle({ ...ref, ...event })
  }
  return { chat, ref, presentation, settledCompactions, push }
}
