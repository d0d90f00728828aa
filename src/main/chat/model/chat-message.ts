// A server's messages as the transcript shows them. The server keeps a compaction as two messages, a request and its
// summary; here they fold into one.
import type { ChatMessage } from "../../../bridge/records/chat.ts"
import { chatTimestamp } from "./activity-time.ts"
import { compactionBlock, isCompactionContinuation, toChatBlock } from "./chat-block.ts"
import { fieldsOf, flagOf, type Loose, oneOf, present, recordsOf, stringOf, textOf } from "./loose.ts"
import { abandonedNotice, noticeOf } from "./notice.ts"
import { stagedDocumentBlocks } from "./staged-documents.ts"

export interface ServerMessage {
  readonly info: Loose
  readonly parts: readonly Loose[]
}

/**
 * Even `undefined` gives a usable message with no fields and no parts, which `toCompactionMessage`
 * relies on when it has no summary.
 */
export function toServerMessage(value: unknown): ServerMessage {
  const { info, parts } = fieldsOf(value)
  return { info: fieldsOf(info), parts: recordsOf(parts) }
}

export const roleOf = (info: Loose) => oneOf(info.role, ["user", "assistant"])
/**
 * "error" is a finish too, so this alone does not mean success.
 */
const hasFinished = (info: Loose) => textOf(info.finish) !== undefined
/**
 * A truthy `error` is enough, so an empty object counts as a failure even without a finish.
 */
export const isFailedMessage = (info: Loose) => info.finish === "error" || Boolean(info.error)
export const isCompletedMessage = (info: Loose) => hasFinished(info) && !isFailedMessage(info)
export const isSummary = (info: Loose) => info.role === "assistant" && info.summary === true

/** The id of the compaction request that a summary answers. */
export const compactionSummaryParentID = (info: Loose) => (isSummary(info) ? textOf(info.parentID) : undefined)

/**
 * A compaction part in an assistant's message does not make that message a request.
 */
const compactionPart = ({ info, parts }: ServerMessage) =>
  info.role === "user" ? parts.find((part) => part.type === "compaction") : undefined

const writtenParts = (parts: readonly Loose[]) =>
  parts.filter((part) => part.type === "text" && part.synthetic !== true)

/**
 * The trim applies to the joined text: " a" and "b\n" give "a\nb". The blocks keep their own text
 * untrimmed.
 */
const joinedText = (parts: readonly Loose[]) =>
  writtenParts(parts)
    .map((part) => stringOf(part.text) ?? "")
    .join("\n")
    .trim()

const creationTime = (info: Loose) => chatTimestamp(fieldsOf(info.time).created)

function toChatMessage({ info, parts }: ServerMessage, isNewest: boolean): ChatMessage | undefined {
  const [id, role] = [stringOf(info.id), roleOf(info)]
  if (id === undefined || !role) return undefined
  // An aborted answer gets no notice from either function, since `abandonedNotice` also gives up
  // when there is an error.
  const notice = noticeOf(info) ?? (isNewest ? abandonedNotice(info) : undefined)
  const visible = parts.filter((part) => part.synthetic !== true || isCompactionContinuation(part))
  // Documents are read from `parts` and not from `visible`, because the text that lists them can
  // be synthetic and would be filtered out. The notice comes last, below the answer.
  const blocks = [
    ...visible.flatMap((part) => toChatBlock(part) ?? []),
    ...parts.flatMap(stagedDocumentBlocks),
    ...(notice ? [notice] : []),
  ]
  return present({
    id,
    partID: textOf(writtenParts(parts).find((part) => textOf(part.text))?.id),
    role,
    completed: flagOf(role === "assistant" && hasFinished(info)),
    failed: flagOf(role === "assistant" && isFailedMessage(info)),
    text: joinedText(parts),
    blocks,
    time: creationTime(info),
    agent: textOf(info.agent),
  })
}

/**
 * The result keeps the request's id, so it stays the same entry when the summary arrives, but it
 * takes the role of the assistant. Without a summary the status comes out as "running".
 */
function toCompactionMessage(request: Loose, part: Loose, summary: ServerMessage | undefined): ChatMessage | undefined {
  const [id, partID] = [textOf(request.id), textOf(part.id)]
  if (!id || !partID) return undefined
  const { info, parts } = summary ?? toServerMessage(undefined)
  const status = isFailedMessage(info) ? "error" : isCompletedMessage(info) ? "completed" : "running"
  const notice = noticeOf(info)
  // A summary cut off with finish "length" counts as completed, and its notice is left out: the
  // notice is added for an error alone.
  const message: ChatMessage = {
    id,
    role: "assistant",
    text: "",
    blocks: [
      { ...compactionBlock(partID, part), status, summary: joinedText(parts) },
      ...(status === "error" && notice ? [notice] : []),
    ],
  }
  // A failed compaction carries both flags, as `completed` here means no longer running.
  const [completed, failed] = [flagOf(status !== "running"), flagOf(status === "error")]
  return { ...message, ...present({ completed, failed, time: creationTime(request) }) }
}

/**
 * A summary whose request lies on another page is shown as an ordinary message. `toTheEnd`: the last of them is the chat's
 * newest.
 */
export function toChatMessages(messages: readonly ServerMessage[], { toTheEnd = false } = {}): ChatMessage[] {
  const requests = new Set(messages.filter(compactionPart).map(({ info }) => info.id))
  // Gives the parent's id just when that request is in this same list, and so decides both what is
  // folded and what stays an ordinary message.
  const requestOf = ({ info }: ServerMessage) => {
    const parentID = compactionSummaryParentID(info)
    return requests.has(parentID) ? parentID : undefined
  }
  // A later entry replaces an earlier one under the same key, so of two summaries "a" and "b" for
  // one request, "b" is shown. Both are dropped from the list below.
  const summaries = new Map<unknown, ServerMessage>(messages.filter(requestOf).map((each) => [requestOf(each), each]))
  return messages.flatMap((message) => {
    const part = compactionPart(message)
    if (part) return toCompactionMessage(message.info, part, summaries.get(message.info.id)) ?? []
    return requestOf(message) ? [] : (toChatMessage(message, toTheEnd && message === messages.at(-1)) ?? [])
  })
}
