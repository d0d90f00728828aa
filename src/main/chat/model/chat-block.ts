// A part of a server's message as a block of the transcript. Parts that the page has no use for give nothing.
import type { ChatBlock, CompactionBlock, SubtaskReference, ToolBlock } from "../../../bridge/records/chat.ts"
import { parseBrowserTarget } from "../../util/browser-target.ts"
import { fieldsOf, flagOf, type Loose, numberOf, oneOf, present, stringOf, textOf } from "./loose.ts"

/**
 * Both flags must be exactly `true`, so `compaction_continue` on a part that is not synthetic
 * changes nothing. `toChatMessage` asks this to let such a part through while it drops the other
 * synthetic ones.
 */
export const isCompactionContinuation = (part: Loose) =>
  part.synthetic === true && fieldsOf(part.metadata).compaction_continue === true

/**
 * Times are in milliseconds and round to whole seconds: 1000 to 2500 is 1.5 s and gives "2s". An
 * end before the start gives "0s", and a missing end gives an empty string.
 */
function formatDuration(record: Loose) {
  const { start, end } = fieldsOf(record.time)
  if (typeof start !== "number" || typeof end !== "number") return ""
  return `${Math.max(0, Math.round((end - start) / 1000))}s`
}

function formatToolName(tool: string) {
  const words = tool.replaceAll("_", " ")
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/**
 * A string passes as it is, without JSON quotes. `undefined` is caught first because
 * `JSON.stringify` would return `undefined` for it, not a string.
 */
const formatJson = (value: unknown) => (value === undefined ? "" : (stringOf(value) ?? JSON.stringify(value, null, 2)))

/**
 * Both spellings of the keys are read, `sessionId` first. Without a session to point at there is
 * no reference, while a missing parent is merely left out.
 */
function subtaskReference(metadata: Loose): SubtaskReference | undefined {
  const sessionID = textOf(metadata.sessionId) ?? textOf(metadata.sessionID)
  if (!sessionID) return undefined
  const parentSessionID = textOf(metadata.parentSessionId) ?? textOf(metadata.parentSessionID)
  return present({ sessionID, parentSessionID, background: metadata.background === true })
}

function toolBlock(id: string, part: Loose): ToolBlock | undefined {
  const name = stringOf(part.tool)
  const state = fieldsOf(part.state)
  // A status that is missing or not a string counts as "pending", but an unknown string drops the
  // whole block.
  const status = oneOf(stringOf(state.status) ?? "pending", ["pending", "running", "completed", "error"])
  if (name === undefined || !status) return undefined
  const metadata = fieldsOf(state.metadata)
  // `output` falls back to the error text when it is not a string, so an empty output stays empty.
  // `startedAt` is given while the tool is pending or running; `time` stays empty until there is
  // an end.
  return present({
    id,
    type: "tool",
    callID: textOf(part.callID),
    name,
    title: textOf(state.title) ?? formatToolName(name),
    status,
    input: formatJson(state.input),
    output: stringOf(state.output) ?? stringOf(state.error) ?? "",
    metadata: formatJson(state.metadata),
    time: formatDuration(state),
    startedAt: status === "pending" || status === "running" ? numberOf(fieldsOf(state.time).start) : undefined,
    subtask: name === "task" ? subtaskReference(metadata) : undefined,
    browserTarget: parseBrowserTarget(metadata.browserTarget),
  })
}

/**
 * A missing MIME type becomes an empty string, which makes the block a plain "file".
 */
function fileBlock(id: string, part: Loose): ChatBlock | undefined {
  const url = stringOf(part.url)
  if (url === undefined) return undefined
  const mime = stringOf(part.mime) ?? stringOf(part.mediaType) ?? ""
  const filename = textOf(part.filename) ?? "file"
  return { id, type: mime.startsWith("image/") ? "image" : "file", url, mime, filename }
}

/** As it looks while there is no summary yet. */
export const compactionBlock = (id: string, part: Loose): CompactionBlock => ({
  id,
  type: "compaction",
  auto: part.auto !== false,
  overflow: part.overflow === true,
  status: "running",
  summary: "",
})

/**
 * Callers must expect nothing for a blank id or a type not listed here, such as "step-start".
 */
export function toChatBlock(part: Loose): ChatBlock | undefined {
  const id = textOf(part.id)
  if (!id) return undefined
  switch (part.type) {
    case "text": {
      const text = textOf(part.text)
      if (!text) return undefined
      const compactionContinuation = flagOf(isCompactionContinuation(part))
      return present({ id, type: "text", text, synthetic: flagOf(part.synthetic), compactionContinuation })
    }
    // Unlike a text part, blank reasoning is kept. It counts as running until `time.end` is a
    // number.
    case "reasoning": {
      if (typeof part.text !== "string") return undefined
      const running = typeof fieldsOf(part.time).end !== "number"
      return { id, type: "reasoning", text: part.text, running, time: formatDuration(part) }
    }
    case "file":
      return fileBlock(id, part)
    case "compaction":
      return compactionBlock(id, part)
    case "tool":
      return toolBlock(id, part)
    default:
      return undefined
  }
}
