// Follows the runs of a subscription's project to their end. When one ends, the page gets the chat's final history in
// place of whatever the live events left behind, and only then the idle status.
import type { ChatMessage, MessagePage } from "../../../bridge/records/chat.ts"
import type { ServerHandle } from "../../server/handle.ts"
import { formatApiError } from "../../util/api-error.ts"
import { listSessionRunStatuses, statusIn } from "../client/sessions.ts"
import { INITIAL_PATIENCE, loadSettledHistory, recoverSettledHistory, type Settlement } from "./settled-history.ts"
import type { Subscription } from "./subscription.ts"
import { waitForAbortableDelay } from "./waits.ts"

const ACTIVE_SESSION_RECONCILIATION_MS = 30_000

const isCompaction = ({ blocks }: ChatMessage) => blocks.length > 0 && blocks.every(({ type }) => type === "compaction")

function hasSuccessfulAssistantResponse(messages: readonly ChatMessage[]) {
  const last = messages.at(-1)
  return last?.role === "assistant" && last.completed && !last.failed && !isCompaction(last)
}

interface Settling {
  readonly cancel: AbortController
  /** What waits for the history: the pushes of idle statuses. */
  readonly deferred: (() => void)[]
  /** The page has been told that there is no history yet. */
  isGivenUp: boolean
}

export class Runs {
  readonly #subscription: Subscription
  readonly #onSettled: (sessionID: string) => void
  /** Seen busy and not settled since, each with a mark of its latest sign of life. */
  readonly #active = new Map<string, symbol>()
  /** With an error since they were last seen busy. It outlives a settlement, as one failure ends in two idle statuses. */
  readonly #failed = new Set<string>()
  readonly #settling = new Map<string, Settling>()
  readonly #patience = { ...INITIAL_PATIENCE }
  #isWatching = false

  constructor(subscription: Subscription, onSettled: (sessionID: string) => void) {
    this.#subscription = subscription
    this.#onSettled = onSettled
  }

  /** A settlement under way is overtaken: neither its history nor its idle status goes out. */
  noteActivity(sessionID: string) {
    this.#active.set(sessionID, Symbol())
    this.#failed.delete(sessionID)
    this.#settling.get(sessionID)?.cancel.abort()
    this.#settling.delete(sessionID)
    if (!this.#isWatching) void this.#watch()
  }

  /** For every connection of the stream. A lost server takes its runs along: the next start on its host replaces it. */
  follow({ lost }: ServerHandle) {
    lost?.addEventListener("abort", this.#interrupt, { signal: this.#subscription.signal })
  }

  noteFailure(sessionID: string) {
    this.#failed.add(sessionID)
  }

  /** Unless the session has gone on since its error. */
  settleFailed(server: ServerHandle, sessionID: string) {
    if (this.#failed.has(sessionID)) this.settle(server, sessionID)
  }

  /**
   * `deferred` runs after the history, or after the news that there is none yet. A settlement under way is joined,
   * unless it has told that news: it may never end, and the page waits for the end of another run by now.
   */
  settle(server: ServerHandle, sessionID: string, deferred?: () => void) {
    const running = this.#settling.get(sessionID)
    if (running && !running.isGivenUp) {
      if (deferred) running.deferred.push(deferred)
      return
    }
    running?.cancel.abort()
    const settling = { cancel: new AbortController(), deferred: deferred ? [deferred] : [], isGivenUp: false }
    this.#settling.set(sessionID, settling)
    void this.#settle(server, sessionID, settling)
  }

  /** Settles the runs that ended unseen, as while the stream was down. */
  async reconcile(known?: ServerHandle) {
    const asked = [...this.#active]
    if (asked.length === 0) return
    try {
      const server = known ?? (await this.#subscription.resolveServer())
      const statuses = await listSessionRunStatuses(server, this.#subscription.directory)
      for (const [sessionID, mark] of asked) {
        if (this.#active.get(sessionID) === mark && statusIn(statuses, sessionID) === "idle")
          this.settle(server, sessionID)
      }
    } catch {
      // The sessions stay active, and are asked about again in the next round.
    }
  }

  readonly #interrupt = ({ target }: Event) => {
    const { workspace, send } = this.#subscription
    const message = `${formatApiError((target as AbortSignal).reason)}. Выполнение остановлено.`
    for (const sessionID of this.#active.keys()) {
      // This run had ended before.
      if (this.#settling.has(sessionID)) continue
      send({ type: "error", workspace, sessionID, message })
      send({ type: "session-settlement-failed", workspace, sessionID })
      this.#forget(sessionID)
    }
  }

  #forget(sessionID: string) {
    this.#active.delete(sessionID)
    this.#onSettled(sessionID)
  }

  async #watch() {
    const { signal } = this.#subscription
    this.#isWatching = true
    while (this.#active.size > 0 && !signal.aborted) {
      await waitForAbortableDelay(ACTIVE_SESSION_RECONCILIATION_MS, signal)
      if (!signal.aborted) await this.reconcile()
    }
    this.#isWatching = false
  }

  async #settle(server: ServerHandle, sessionID: string, settling: Settling) {
    const { cancel, deferred } = settling
    const { workspace, page, send, writeDiagnostic } = this.#subscription
    const signal = AbortSignal.any([cancel.signal, this.#subscription.signal])
    const settlement: Settlement = {
      server,
      sessionID,
      signal,
      patience: this.#patience,
      hasFailed: () => this.#failed.has(sessionID),
    }
    const runDeferred = () => {
      for (const work of deferred.splice(0)) work()
    }

    const { latest, isSettled } = await loadSettledHistory(settlement)
    if (signal.aborted) return
    if (!isSettled) {
      settling.isGivenUp = true
      const record = { event: "chat-stream", code: "settlement-incomplete", level: "error" } as const
      if (latest) writeDiagnostic({ ...record, webContentsID: page.id, count: latest.messages.length })
      send({ type: "session-settlement-failed", workspace, sessionID })
      runDeferred()
    }
    const history = isSettled ? latest : await recoverSettledHistory(settlement)
    if (signal.aborted) return
    if (history) this.#sendHistory(sessionID, history)
    this.#settling.delete(sessionID)
    this.#forget(sessionID)
    runDeferred()
  }

  #sendHistory(sessionID: string, history: MessagePage) {
    const { workspace, page, send, notifications } = this.#subscription
    // A prompt that failed before it was stored leaves the answer of the turn before it at the end.
    if (!this.#failed.has(sessionID) && hasSuccessfulAssistantResponse(history.messages)) {
      notifications.notifyRunCompletion(page, { workspace, sessionID })
    }
    send({ type: "session-settled", workspace, sessionID, ...history })
  }
}
