// The kinds into which the chat state sorts run events.
import type { RunEvent, RunEventOf } from "../../bridge/records/run-event.ts"

const messageTypes = ["message-role", "assistant-delta", "message-part", "message-part-removed"] as const
const interactionTypes = ["question-asked", "question-resolved", "permission-asked", "permission-resolved"] as const

export type MessageRunEvent = RunEventOf<(typeof messageTypes)[number]>
export type InteractionEvent = RunEventOf<(typeof interactionTypes)[number]>
/** What a run reports while it works, in the chat itself or in a sub-task. */
export type RuntimeEvent = MessageRunEvent | InteractionEvent | RunEventOf<"session-status" | "error">

export const isMessageEvent = (event: RunEvent): event is MessageRunEvent =>
  messageTypes.some((type) => type === event.type)

export const isInteractionEvent = (event: RunEvent): event is InteractionEvent =>
  interactionTypes.some((type) => type === event.type)

/** The account's service may give no reason of its own. */
export const failureText = ({ message, kind }: RunEventOf<"error">) =>
  message || (kind === "billing" ? "Для продолжения работы пополните баланс." : "")

export const isBusy = (status: string | undefined): status is "busy" | "retry" =>
  status === "busy" || status === "retry"

/** Whether an "assistant-start" announces this chat's run. A new chat knows it only by its client run id. */
export function isOwnRunEvent(ids: {
  eventSessionID: string
  eventClientRunID: string | undefined
  sessionID: string
  activeRunSessionID: string
  pendingClientRunID: string
}) {
  if (ids.eventSessionID === ids.sessionID || ids.eventSessionID === ids.activeRunSessionID) return true
  if (ids.sessionID || ids.activeRunSessionID || !ids.pendingClientRunID) return false
  return ids.eventClientRunID === ids.pendingClientRunID
}
