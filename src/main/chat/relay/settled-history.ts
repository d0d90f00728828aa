// Reads a chat's newest messages until they hold the end of its run. The server may report the end a moment before it
// has stored the last message.
import type { MessagePage } from "../../../bridge/records/chat.ts"
import type { ServerAddress } from "../../server/request.ts"
import { HttpError } from "../../util/http-error.ts"
import { listMessages } from "../client/messages.ts"
import { waitForAbortableDelay } from "./waits.ts"

const SESSION_SETTLEMENT_MAX_ATTEMPTS = 20
const SESSION_SETTLEMENT_TIMEOUT_MS = 750
const SESSION_SETTLEMENT_RETRY_MS = 50
const SESSION_SETTLEMENT_RECOVERY_RETRY_MS = 250
const SESSION_SETTLEMENT_RECOVERY_MAX_RETRY_MS = 5000

export interface Settlement {
  readonly server: ServerAddress
  readonly sessionID: string
  readonly signal: AbortSignal
  /** The run has reported an error, so it may have ended before any answer began. */
  hasFailed(): boolean
}

function holdsTheEnd({ messages }: MessagePage, settlement: Settlement) {
  const answer = messages.findLast(({ role }) => role === "assistant")
  return answer ? Boolean(answer.completed || answer.failed) : settlement.hasFailed()
}

/** Nothing for a read that was cut off. */
async function read({ server, sessionID, signal: cancelled }: Settlement) {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), SESSION_SETTLEMENT_TIMEOUT_MS)
  const signal = AbortSignal.any([cancelled, limit.signal])
  try {
    return await listMessages(server, sessionID, { signal })
  } catch (error) {
    if (signal.aborted) return undefined
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** The quick attempts. */
export async function loadSettledHistory(settlement: Settlement) {
  const { signal } = settlement
  let latest: MessagePage | undefined
  for (let attempt = 1; attempt <= SESSION_SETTLEMENT_MAX_ATTEMPTS && !signal.aborted; attempt++) {
    try {
      latest = (await read(settlement)) ?? latest
      if (latest && holdsTheEnd(latest, settlement)) return { latest, isSettled: true }
    } catch {
      console.error("Не удалось загрузить историю завершённого запуска")
    }
    if (attempt < SESSION_SETTLEMENT_MAX_ATTEMPTS) await waitForAbortableDelay(SESSION_SETTLEMENT_RETRY_MS, signal)
  }
  return { latest, isSettled: false }
}

/** Goes on with growing delays. Nothing when it is cancelled, or the chat is gone. */
export async function recoverSettledHistory(settlement: Settlement): Promise<MessagePage | undefined> {
  const { signal } = settlement
  for (let delay = SESSION_SETTLEMENT_RECOVERY_RETRY_MS; ; delay *= 2) {
    await waitForAbortableDelay(Math.min(delay, SESSION_SETTLEMENT_RECOVERY_MAX_RETRY_MS), signal)
    if (signal.aborted) return undefined
    try {
      const page = await read(settlement)
      if (page && holdsTheEnd(page, settlement)) return page
    } catch (error) {
      if (error instanceof HttpError && error.status === 404) return undefined
      console.error("Не удалось повторно загрузить историю завершённого запуска")
    }
  }
}
