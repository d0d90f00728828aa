// Decides at a flush what becomes of each run event: most go to the page as they are, some are held back, completed,
// announced or answered by the host itself.
import type { ChatBlock } from "../../../bridge/records/chat.ts"
import type { ProjectRunEvent, RunEventOf } from "../../../bridge/records/run-event.ts"
import type { ServerHandle } from "../../server/handle.ts"
import { getTopSessionID } from "../client/sessions.ts"
import type { InteractionKind } from "../model/interactions.ts"
import { oneOf } from "../model/loose.ts"
import { RecentKeys } from "./recent-keys.ts"
import type { Runs } from "./runs.ts"
import { DeliveryDiagnostics } from "./stream-diagnostics.ts"
import type { Subscription } from "./subscription.ts"

const RESOLVED_REQUEST_MEMORY_MS = 30_000

/**
 * The kind keeps a question and a permission with the same ID apart.
 */
const interactionKey = (kind: InteractionKind, requestID: string) => `${kind}:${requestID}`

/**
 * Events enter through deliver in the order of the flush. Most are sent before it returns, but
 * permissions and 401 errors wait for an answer first, so later events can reach the page ahead of
 * them.
 */
export class Delivery {
  readonly #subscription: Subscription
  readonly #runs: Runs
  readonly #diagnostics: DeliveryDiagnostics
  /** By session and part: the server names no type in its deltas. */
  readonly #partTypes = new Map<string, Map<string, ChatBlock["type"]>>()
  readonly #resolved = new RecentKeys(RESOLVED_REQUEST_MEMORY_MS)
  /**
   * Keys of requests the user was already notified of, so that a repeated event gives no second
   * notification. Resolving a request takes its key out.
   */
  readonly #announced = new Set<string>()

  constructor(subscription: Subscription, runs: Runs) {
    const { signal, notifications, page, workspace, writeDiagnostic } = subscription
    this.#subscription = subscription
    this.#runs = runs
    this.#diagnostics = new DeliveryDiagnostics(writeDiagnostic, page.id)
    // The end of the subscription clears the notifications of the whole workspace, not of one
    // session.
    signal.addEventListener("abort", () => notifications.clearPendingPermissionNotifications(page, workspace))
  }

  /** Drops what was kept for a run that has settled. */
  forgetSession(sessionID: string) {
    const { notifications, page, workspace } = this.#subscription
    // A stopped run withdraws its requests without a word; left here, they would silence all later ones.
    notifications.clearPendingPermissionNotifications(page, workspace, sessionID)
    this.#partTypes.delete(sessionID)
    this.#diagnostics.forgetSession(sessionID)
  }

  deliver(server: ServerHandle, event: ProjectRunEvent) {
    const { send, page, notifications, writeDiagnostic } = this.#subscription
    // Comes before the switch, so events that are then held back or dropped are recorded too.
    this.#diagnostics.write(event)
    // A case that returns has taken over the sending or dropped the event; one that breaks passes
    // it on unchanged below.
    switch (event.type) {
      case "assistant-delta":
        return send(this.#withPartType(event))
      case "error":
        return this.#deliverError(server, event)
      case "permission-asked":
        return void this.#deliverPermission(server, event)
      case "session-status":
        if (event.status !== "idle") break
        writeDiagnostic({ event: "notification", code: "notification-session-idle", webContentsID: page.id })
        // The idle status is handed to Runs as a callback and not sent here, so it reaches the
        // page only if Runs calls it.
        return this.#runs.settle(server, event.sessionID, () => send(event))
      case "question-asked":
        // A question whose answer came first is neither announced nor sent.
        if (this.#resolved.has(interactionKey("question", event.request.id))) return
        this.#announce(server, "question", event)
        break
      case "question-resolved":
        this.#resolve("question", event.requestID)
        break
      case "permission-resolved":
        this.#resolve("permission", event.requestID)
        notifications.resolvePendingPermissionNotification(page, event, event.requestID)
        break
      case "message-part": {
        // Records the type under the block's ID. After a reasoning block p1, a delta for p1
        // without a type goes out as reasoning, so the block has to come before its deltas.
        const types = this.#partTypes.get(event.sessionID) ?? new Map()
        this.#partTypes.set(event.sessionID, types.set(event.block.id, event.block.type))
        break
      }
      case "message-part-removed":
        this.#partTypes.get(event.sessionID)?.delete(event.partID)
        break
    }
    send(event)
  }

  #withPartType(event: RunEventOf<"assistant-delta">) {
    // A delta that has its type needs nothing, and one without a part or message ID goes out as it
    // came.
    if (event.partType || !event.partID || !event.messageID) return event
    const known = this.#partTypes.get(event.sessionID)?.get(event.partID)
    // A type outside this list, or a part not seen yet, leaves the delta without one; it is still
    // sent.
    const partType = oneOf(known, ["text", "image", "reasoning", "compaction", "tool"])
    return partType ? { ...event, partType } : event
  }

  #deliverError(server: ServerHandle, event: RunEventOf<"error">) {
    if (event.status === 401) void this.#deliverUnauthorized(event)
    else this.#subscription.send(event)
    // Runs for a 401 as well, without waiting for the sign-out check. An error that names no
    // session settles no run.
    if (event.sessionID) this.#runs.settleFailed(server, event.sessionID)
  }

  /** The end of the sign-in speaks for itself. Any other 401 is a provider's or a server's own, and is shown. */
  async #deliverUnauthorized(event: RunEventOf<"error">) {
    const { send, signOutIfRefused } = this.#subscription
    // A failed check gives undefined, which counts as not signed out, so the error is still shown.
    const isSignedOut = await signOutIfRefused().catch(() => {
      console.error("Не удалось сбросить авторизацию после ошибки доступа")
    })
    if (!isSignedOut) send(event)
  }

  async #deliverPermission(server: ServerHandle, event: RunEventOf<"permission-asked">) {
    if (await this.#approveInFullMode(server, event.request.id)) return
    // Has to follow the await: while the approval was tried, the subscription may have ended or
    // the request been answered, and the user would be asked for nothing.
    if (this.#subscription.signal.aborted || this.#resolved.take(interactionKey("permission", event.request.id))) return
    this.#announce(server, "permission", event)
    this.#subscription.send(event)
  }

  /** After any failure the user is asked. */
  async #approveInFullMode(server: ServerHandle, requestID: string): Promise<boolean> {
    const { directory, approvalModes, autoApprovePermission } = this.#subscription
    const mode = await approvalModes.get(server, this.#subscription).catch(() => {
      console.error("Не удалось прочитать режим разрешений")
    })
    // A mode that couldn't be read is undefined and ends here too, so only an explicit "full"
    // approves without the user.
    if (mode !== "full") return false
    try {
      await autoApprovePermission(server, { directory, requestID })
      // True makes the caller stop, so an approved request is neither announced nor sent to the
      // page.
      return true
    } catch {
      console.error("Не удалось автоматически одобрить запрос")
      return false
    }
  }

  #announce(server: ServerHandle, kind: InteractionKind, event: RunEventOf<"question-asked" | "permission-asked">) {
    const { page, notifications, workspace } = this.#subscription
    const key = interactionKey(kind, event.request.id)
    if (this.#announced.has(key)) return
    this.#announced.add(key)
    // Passed on as a promise, so the lookup holds up neither the notification call nor the event.
    // If it fails, the event itself serves, as it carries a workspace and a session ID.
    const topChat = getTopSessionID(server, event.sessionID).then(
      (sessionID) => ({ workspace, sessionID }),
      // Most requests come from the chat itself.
      () => event,
    )
    notifications.notifyActionRequired(page, event, { requestID: event.request.id, kind, topChat })
  }

  #resolve(kind: InteractionKind, requestID: string) {
    // Noted even for a request that was never announced, because the answer can overtake a
    // permission still waiting for its approval attempt.
    this.#resolved.add(interactionKey(kind, requestID))
    this.#announced.delete(interactionKey(kind, requestID))
  }
}
