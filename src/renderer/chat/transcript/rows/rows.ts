// The rows of a transcript. A turn's many assistant messages are one row, and a request that no tool call shows gets a
// row of its own. Messages are immutable, so whatever is worked out for one is kept with it: while an answer streams,
// only its own row is made again.
import type { PermissionRequest, QuestionRequest } from "../../../../bridge/records/chat.ts"
import { hasCompaction } from "../../../chat-state/messages/content.ts"
import { isAssistant, isUser } from "../../../chat-state/messages/turn.ts"
import type { PresentedBlock, PresentedMessage } from "../../../chat-state/presented-message.ts"
import { joinPromptText } from "../../../chat-state/run/prompt.ts"
import { hasVisibleText } from "../../../render/markdown/display-text.ts"
import { blockCarriesToolCall, groupMessageBlocks, isVisibleBlock } from "../../blocks/display-blocks.ts"

export type Row = PresentedMessage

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

const mergedRows = new WeakMap<PresentedMessage, { run: PresentedMessage[]; row: Row }>()

function mergedRow(first: PresentedMessage, run: PresentedMessage[]) {
  const known = mergedRows.get(first)
  if (known?.run.length === run.length && known.run.every((message, index) => message === run[index])) return known.row
  const row: Row = {
    ...first,
    text: run.map(({ text }) => text).reduce(joinPromptText),
    blocks: run.flatMap(({ blocks }) => blocks),
    pending: run.some(({ pending }) => pending),
    streamingTextSettled: run.some(({ streamingTextSettled }) => streamingTextSettled),
  }
  mergedRows.set(first, { run, row })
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
  const callID = !sessionID || request.sessionID === sessionID ? request.tool?.callID : undefined
  const showsRequest = (row: Row) =>
    (callID !== undefined && displayBlocksOf(row).some((block) => blockCarriesToolCall(block, callID))) ||
    holdsSubtask(visibleBlocksOf(row), request.sessionID)
  return rows.findLastIndex(showsRequest) >= 0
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
  return last && isAssistant(last) && !last.pending ? messages.findLast(isUser)?.id : undefined
}
