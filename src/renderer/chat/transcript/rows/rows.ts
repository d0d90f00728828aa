// The rows of a transcript. A turn's many assistant messages are one row, and a request that no tool call shows gets a
// row of its own. Messages are immutable, so whatever is worked out for one is kept with it: while an answer streams,
// only its own row is made again.
import type { PermissionRequest, QuestionRequest, ToolCallRef } from "../../../../bridge/records/chat.ts"
import { hasCompaction } from "../../../chat-state/messages/content.ts"
import { sameItems } from "../../../chat-state/messages/identity.ts"
import { isAssistant, isUser } from "../../../chat-state/messages/turn.ts"
import type { PresentedBlock, PresentedMessage } from "../../../chat-state/presented-message.ts"
import { joinPromptText } from "../../../chat-state/run/prompt.ts"
import { hasVisibleText } from "../../../render/markdown/display-text.ts"
import { blockCarriesToolCall, groupMessageBlocks, isVisibleBlock } from "../../blocks/display-blocks.ts"

export interface Row extends PresentedMessage {
  /** The messages that the row was made of, when they are several. */
  steps?: readonly PresentedMessage[]
}

const INTERACTION_PREFIX = "pending-interaction:"

export const rowKey = (row: Row) => row.renderKey ?? row.id

export const interactionRowID = (kind: "question" | "permission", requestID: string) =>
  `${INTERACTION_PREFIX}${kind}:${requestID}`

export function perRow<Value>(compute: (row: Row) => Value) {
  const known = new WeakMap<Row, Value>()
  return (row: Row) => {
    if (!known.has(row)) known.set(row, compute(row))
    return known.get(row) as Value
  }
}

export const visibleBlocksOf = perRow((row) => row.blocks.filter(isVisibleBlock))
export const displayBlocksOf = perRow((row) => groupMessageBlocks(visibleBlocksOf(row)))

const joinsRuns = perRow((message) => isAssistant(message) && !hasCompaction(message))

export function mergeAssistantRuns(messages: readonly PresentedMessage[]): Row[] {
  const rows: Row[] = []
  let run: PresentedMessage[] = []
  const endRun = () => {
    if (run[0]) rows.push(run.length === 1 ? run[0] : mergedRow(run[0], run))
    run = []
  }
  for (const message of messages) {
    if (joinsRuns(message)) {
      run.push(message)
      continue
    }
    endRun()
    rows.push(message)
  }
  endRun()
  return rows
}

const mergedRows = new WeakMap<PresentedMessage, Row>()

function mergedRow(first: PresentedMessage, run: PresentedMessage[]) {
  const known = mergedRows.get(first)
  if (known?.steps && sameItems(known.steps, run)) return known
  const row: Row = {
    ...first,
    steps: run,
    text: run.map(({ text }) => text).reduce(joinPromptText),
    blocks: run.flatMap(({ blocks }) => blocks),
    pending: run.some(({ pending }) => pending),
    streamingTextSettled: run.some(({ streamingTextSettled }) => streamingTextSettled),
  }
  mergedRows.set(first, row)
  return row
}

export function appendPendingInteractionRows(
  rows: readonly Row[],
  sessionID: string,
  questions: readonly QuestionRequest[],
  permissions: readonly PermissionRequest[],
): readonly Row[] {
  const rowsFor = (kind: "question" | "permission", requests: readonly (QuestionRequest | PermissionRequest)[]) =>
    requests
      .filter((request) => !interactionShownInline(rows, sessionID, request))
      .map(({ id }): Row => ({ id: interactionRowID(kind, id), role: "assistant", text: "", blocks: [] }))
  return [...rows, ...rowsFor("question", questions), ...rowsFor("permission", permissions)]
}

function interactionShownInline(rows: readonly Row[], sessionID: string, request: QuestionRequest | PermissionRequest) {
  const call = !sessionID || request.sessionID === sessionID ? request.tool : undefined
  const showsRequest = (row: Row) =>
    positionOfCall(row, call) >= 0 || holdsSubtask(visibleBlocksOf(row), request.sessionID)
  return rows.findLastIndex(showsRequest) >= 0
}

/** Which of the row's display blocks shows the call, or -1. Some models use the same call ids in every message. */
export function positionOfCall(row: Row, call: ToolCallRef | undefined) {
  const message = call && (row.steps ?? [row]).find(({ id }) => id === call.messageID)
  if (!message) return -1
  return displayBlocksOf(row).findIndex((block) => blockCarriesToolCall(block, call.callID, message.blocks))
}

function holdsSubtask(blocks: readonly PresentedBlock[], sessionID: string): boolean {
  return blocks.some((block) => {
    const subtask = block.type === "tool" ? block.subtask : undefined
    return subtask !== undefined && (subtask.sessionID === sessionID || holdsSubtask(subtask.activity ?? [], sessionID))
  })
}

export const isRenderableRow = perRow((row) => {
  if (isUser(row) || row.id.startsWith(INTERACTION_PREFIX)) return true
  return isAssistant(row) ? displayBlocksOf(row).length > 0 : hasVisibleText(row.text)
})

/** The prompt of the last turn, once that turn has a finished answer. */
export function revertTargetMessageID(messages: readonly PresentedMessage[]) {
  const last = messages.at(-1)
  if (!last || !isAssistant(last) || last.pending) return undefined
  return messages.findLast((message) => isUser(message) && !message.unsent)?.id
}
