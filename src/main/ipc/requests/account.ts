// Checks the requests to the account service.
import type { InboxActionRequest, UsageDailyRequest } from "../../../bridge/records/account.ts"
import { bytesInput, isNonBlank, isOneOf, recordInput, refuse } from "./input.ts"

/** Dates and zone are examined by the account client. */
export const usageDailyRequest = (value: unknown): UsageDailyRequest => {
  const { from, to, timezone } = recordInput(value)
  // Only the types are checked, so any text passes here. The three fields are picked out, which
  // drops whatever else the page sent.
  if (typeof from === "string" && typeof to === "string" && typeof timezone === "string") return { from, to, timezone }
  return refuse("Параметры статистики использования указаны некорректно")
}

export const inboxActionRequest = (value: unknown): InboxActionRequest => {
  const { id, action } = recordInput(value)
  // An ID with spaces around it is accepted and trimmed on return, so " 7 " goes on as "7", while
  // a blank one is refused.
  if (!isNonBlank(id) || !isOneOf(action, ["close", "click"])) return refuse("Неверное действие inbox")
  return { id: id.trim(), action }
}

export const speechTranscribeRequest = (value: unknown) =>
  bytesInput(value) ?? refuse("Неверный формат голосовой записи")
