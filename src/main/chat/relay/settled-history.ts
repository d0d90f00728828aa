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
/** As long as all attempts take when each is cut off at the first limit. */
const SESSION_SETTLEMENT_QUICK_MS = 16_000
const SESSION_SETTLEMENT_RECOVERY_RETRY_MS = 250
const SESSION_SETTLEMENT_RECOVERY_MAX_RETRY_MS = 5000

/** Shared by the settlements of a project, which is reached over one link. */
export interface Patience {
  /** Doubled by each read that it cuts off: over a slow link the same history takes as long again. */
  readMs: number
}

export const INITIAL_PATIENCE: Readonly<Patience> = { readMs: SESSION_SETTLEMENT_TIMEOUT_MS }

export interface Settlement {
  readonly server: ServerAddress
  readonly sessionID: string
  readonly signal: AbortSignal
  readonly patience: Patience
  /** The run has reported an error, so it may have ended before any answer began. */
  hasFailed(): boolean
}

function holdsTheEnd({ messages }: MessagePage, settlement: Settlement) {
  const answer = messages.findLast(({ role }) => role === "assistant")
  return answer ? Boolean(answer.completed || answer.failed) : settlement.hasFailed()
}

/** Nothing for a read that was cut off. */
async function read({ server, sessionID, signal: cancelled, patience }: Settlement) {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), patience.readMs)
  const signal = AbortSignal.any([cancelled, limit.signal])
  try {
    return await listMessages(server, sessionID, { signal })
  } catch (error) {
    if (limit.signal.aborted) patience.readMs *= 2
    if (signal.aborted) return undefined
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** The quick attempts. The page waits for their outcome. */
export async function loadSettledHistory(settlement: Settlement) {
  const { signal } = settlement
  const deadline = performance.now() + SESSION_SETTLEMENT_QUICK_MS
  let latest: MessagePage | undefined
  for (let attempt = 1; attempt <= SESSION_SETTLEMENT_MAX_ATTEMPTS; attempt++) {
    if (signal.aborted || performance.now() > deadline) break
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
