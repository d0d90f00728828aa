// How a session goes on by itself after a compaction: it makes the request again that was too large, or is told to
// continue.
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { isMedia } from "../../util/media.ts"
import { isPrompt } from "../message/history.ts"
import { attachedNote } from "../message/model-messages.ts"
import type { NewPart } from "../session.ts"

/**
 * The request that the provider refused, to be made again after the compaction. Once the model has worked on it, it is
 * summed up with everything else: from its start, all that work would be done twice.
 */
export const findReplay = (messages: ReadonlyArray<SessionV1.WithParts>): SessionV1.WithParts | undefined => {
  const index = messages.findLastIndex(isPrompt)
  const isUntouched = messages.slice(index + 1).every(({ info }) => info.role !== "assistant" || !info.finish)
  return isUntouched && messages.slice(0, index).some(isPrompt) ? messages[index] : undefined
}

/** The parts of the request that is made again. Files may be what was too large about it. */
export const replayed = ({ parts }: SessionV1.WithParts): ReadonlyArray<NewPart> =>
  parts
    .filter(({ type }) => type !== "compaction")
    .map(({ id: _, ...part }) =>
      part.type === "file" && isMedia(part.mime) ? { type: "text", text: attachedNote(part) } : part,
    )

const CONTINUE = "Continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed."
const MEDIA_REMOVED =
  "The previous request exceeded the provider's size limit due to large media attachments. The conversation was compacted and media files were removed from context. If the user was asking about attached images or files, explain that the attachments were too large to process and suggest they try again with smaller or fewer files."

/** Whether the server itself has told the model to go on. */
export const isContinuation = ({ parts }: SessionV1.WithParts) =>
  parts.some((part) => part.type === "text" && part.metadata?.compaction_continue === true)

export const continuation = (overflow: boolean, now: number): NewPart => ({
  type: "text",
  metadata: { compaction_continue: true },
  synthetic: true,
  text: overflow ? `${MEDIA_REMOVED}\n\n${CONTINUE}` : CONTINUE,
  time: { start: now, end: now },
})
