// What a `ChatView` works out from its properties: the rows, and what the agent is doing in them.
import { isAssistant } from "../../chat-state/messages/turn.ts"
import type { ChatViewProps } from "./chat-view-props.ts"
import {
  appendPendingInteractionRows,
  isRenderableRow,
  mergeAssistantRuns,
  revertTargetMessageID,
} from "./rows/rows.ts"

export class Transcript {
  readonly #view: () => ChatViewProps

  constructor(view: () => ChatViewProps) {
    this.#view = view
  }

  get #props() {
    return this.#view()
  }

  readonly messages = $derived(this.#props.messages ?? [])
  readonly #questions = $derived(this.#props.pendingQuestions ?? [])
  readonly #permissions = $derived(this.#props.pendingPermissions ?? [])
  readonly #merged = $derived(mergeAssistantRuns(this.messages))

  readonly rows = $derived(
    appendPendingInteractionRows(this.#merged, this.#props.sessionID ?? "", this.#questions, this.#permissions).filter(
      // An answer that was stopped before its first word has the revert button to show.
      (row, index, { length }) => isRenderableRow(row) || (index === length - 1 && this.revertTarget !== undefined),
    ),
  )

  readonly awaitingPermission = $derived(this.#props.awaitingPermission || this.#permissions.length > 0)
  readonly #awaitingInteraction = $derived(
    this.#props.awaitingInteraction || this.#questions.length > 0 || this.#permissions.length > 0,
  )
  readonly #pendingAssistant = $derived(this.#merged.findLast((row) => isAssistant(row) && row.pending))

  /** The answer that the run writes to. Until the new one shows, the answer of the turn before stays finished. */
  readonly activeRow = $derived.by(() => {
    const last = this.rows.at(-1)
    return this.#props.running && !this.#awaitingInteraction && last && isAssistant(last) ? last : undefined
  })

  /** Empty while the agent rests or waits for the user. */
  readonly activity = $derived.by(() => {
    const pending = this.#pendingAssistant
    if (this.#awaitingInteraction || !(pending || this.#props.running)) return ""
    return pending?.blocks.some((block) => block.type === "reasoning" && block.running) ? "Думаю..." : "Работаю..."
  })

  /** No run and no revert is under way, so the history may be changed. */
  readonly idle = $derived(!this.#props.running && !this.#props.reverting)

  readonly revertTarget = $derived(
    this.#props.canRevert && this.#props.revertLastTurn ? revertTargetMessageID(this.messages) : undefined,
  )

  readonly offersResume = $derived.by(() => {
    const { resumeTask, canResumeTask, opening } = this.#props
    return !!resumeTask && !!canResumeTask && this.idle && !opening && !this.messages.some(({ pending }) => pending)
  })

  /** A new one means that the user has just sent a prompt. */
  readonly lastLocalPromptID = $derived(
    this.messages.findLast(({ role, source }) => role === "user" && source === "local")?.id,
  )

  get hasOlderMessages() {
    return this.#props.hasOlderMessages ?? false
  }
  get loadingOlderMessages() {
    return this.#props.loadingOlderMessages ?? false
  }
  get loadOlderMessages() {
    return this.#props.loadOlderMessages
  }
}
