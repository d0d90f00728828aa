// Requests about a chat's history and how much of the model's context it fills.
import type { ContextUsage, MessagePage, ModelRef } from "../../../bridge/records/chat.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import {
  compactionSummaryParentID,
  type ServerMessage,
  toChatMessages,
  toServerMessage,
} from "../model/chat-message.ts"
import { latestContextUsageSource } from "../model/context-usage.ts"
import { amountOf, fieldsOf, present, textOf } from "../model/loose.ts"
import { asList, requestFlag, requestPage, type SessionAddress, sessionPath } from "./answers.ts"

/**
 * Also marks a first attempt: `listSessionMessages` widens a page only while its limit still
 * equals this number. A caller that passes another limit gets no widening.
 */
const MESSAGE_PAGE_LIMIT = 50

interface HistoryOptions {
  readonly before?: string | undefined
  readonly signal?: AbortSignal | undefined
}

/** The newest page before the cursor, oldest message first. */
async function listSessionMessages(
  server: ServerAddress,
  sessionID: string,
  { before, signal }: HistoryOptions = {},
  limit = MESSAGE_PAGE_LIMIT,
): Promise<{ items: ServerMessage[]; nextCursor: string | undefined }> {
  // An empty cursor counts as none and asks for the newest page.
  const options = { query: { limit, before: before || undefined }, signal }
  const failure = "Сервер вернул некорректный список сообщений"
  const page = await requestPage(server, sessionPath(sessionID, "/message"), options, failure)
  // Mapped one to one, so `items[0]` is still the oldest message of the page, which the check
  // below depends on.
  const items = page.items.map(toServerMessage)
  // One more message brings the request that the summary folds into.
  if (limit === MESSAGE_PAGE_LIMIT && page.nextCursor && items[0] && compactionSummaryParentID(items[0].info)) {
    // Asks for the whole page again from the same cursor, with 51 instead of 50. As 51 no longer
    // equals the page limit, this happens once at most, even if the wider page begins with a
    // summary too. Without a `nextCursor` there is nothing older to fetch, so the page stays as it
    // is. The cursor returned is that of the wider page, so the added message isn't repeated on
    // the next one.
    return listSessionMessages(server, sessionID, { before, signal }, limit + 1)
  }
  return { ...page, items }
}

export async function listMessages(
  server: ServerAddress,
  sessionID: string,
  options?: HistoryOptions,
): Promise<MessagePage> {
  const { items, nextCursor } = await listSessionMessages(server, sessionID, options)
  // Only a page asked for without a cursor reaches the newest message, and `toTheEnd` tells the
  // conversion so.
  return { messages: toChatMessages(items, { toTheEnd: !options?.before }), ...present({ nextCursor }) }
}

/**
 * Gives false, not an error, when a successful answer is anything but `true`.
 */
export function deleteMessage(server: ServerAddress, { sessionID, directory }: SessionAddress, messageID: string) {
  const path = sessionPath(sessionID, `/message/${encodeURIComponent(messageID)}`)
  return requestFlag(server, path, { method: "DELETE", query: { directory } })
}

/** In tokens; nothing for a model that is not listed or names no size. */
export async function getContextSize(server: ServerAddress, directory: string, { providerID, modelID }: ModelRef) {
  const answer = await requestJson(server, "/api/model", { query: { "location[directory]": directory } })
  // The list may come bare or under `data`; both are accepted, and anything else throws. Ids are
  // trimmed on the server's side only, so the `ModelRef` has to hold them without outer spaces.
  const model = asList(fieldsOf(answer).data ?? answer, "Сервер вернул некорректный список моделей").find(
    (each) => textOf(each.id)?.trim() === modelID && textOf(each.providerID)?.trim() === providerID,
  )
  // A size of 0 becomes undefined too, so a caller never has to divide by it.
  return amountOf(fieldsOf(model?.limit).context) || undefined
}

export async function getSessionContextUsage(
  server: ServerAddress,
  { sessionID, directory }: SessionAddress,
): Promise<ContextUsage | undefined> {
  // Looks only at the newest page. If no message there can serve as a source, the usage is unknown
  // and the models aren't requested at all.
  const source = latestContextUsageSource((await listSessionMessages(server, sessionID)).items)
  const size = source && (await getContextSize(server, directory, source.model))
  return source && size ? { ...source, size } : undefined
}
