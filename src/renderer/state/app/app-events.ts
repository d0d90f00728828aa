// What run events mean to the app as a whole. The open chat's own handler has seen each event before this one.
import type { ChatMessage } from "../../../bridge/records/chat.ts"
import type { RunEvent, RunEventOf } from "../../../bridge/records/run-event.ts"
import { endsWithFinalAnswer } from "../../chat-state/messages/turn.ts"
import { questionDrafts } from "../../chat-state/question-drafts.svelte.ts"
import { failureText, isMessageEvent } from "../../chat-state/run-events.ts"
import { isShown } from "../../chat-state/shown-chats.ts"
import { playCelebrationSound } from "../../kit/sound/notification-sounds.ts"
import type { AppParts } from "./app-parts.ts"
import { forgetChat } from "./chat-actions.ts"

export function handleAppEvent(app: AppParts, event: RunEvent) {
  if (isMessageEvent(event)) {
    // Recorded without being drawn, so that opening the chat shows its answer so far.
    const record = app.isOpen(event) ? app.session.opening : app.running.get(event)
    if (record) app.presentation.apply(event)
    return
  }
  switch (event.type) {
    case "server":
      return app.connection.applyEvent(event)
    case "event-stream-connected":
      return app.refreshUnlessStarting()
    case "session-deleted":
      forgetChat(app, event)
      return void app.overview.refresh()
    case "session-overview-changed":
      return void app.overview.refresh()
    case "error":
      if (event.kind === "billing") app.options.onProfileRefreshRequested?.()
      return reportBackgroundFailure(app, event)
    case "session-status":
      return app.running.applyStatus(event)
    case "question-resolved":
      return questionDrafts.forget(({ id }) => id === event.requestID)
    case "session-settled":
    case "session-settlement-failed":
      return settle(app, event)
  }
}

/** A sub-agent's failure is not told: the agent that called it deals with that. */
function reportBackgroundFailure({ overview, running, report }: AppParts, event: RunEventOf<"error">) {
  const { workspace, sessionID, kind } = event
  if (!sessionID || kind === "stop") return
  const chat = { workspace, sessionID }
  const title = overview.findChat(chat)?.title ?? (running.get(chat) && "Новый чат")
  if (title && !isShown(chat)) report(new Error(`Чат «${title}»: ${failureText(event)}`))
}

function settle(app: AppParts, event: RunEventOf<"session-settled" | "session-settlement-failed">) {
  app.options.onProfileRefreshRequested?.()
  // An agent that was stopped withdraws its questions and tells nobody.
  questionDrafts.forget(({ sessionID }) => sessionID === event.sessionID)
  if (!app.running.settle(event)) return
  if (event.type === "session-settled" && !isShown(event) && endsWithFinishedTurn(event.messages)) {
    playCelebrationSound()
  }
  void app.overview.refresh()
}

/** A compaction alone is nothing to celebrate. */
function endsWithFinishedTurn(messages: ChatMessage[]) {
  const blocks = messages.at(-1)?.blocks ?? []
  return endsWithFinalAnswer(messages) && (blocks.length === 0 || blocks.some(({ type }) => type !== "compaction"))
}
