// Tells what a provider has accepted of a history whose last request it refused. The reason lies in the rest, be that too
// long or something that nobody knows of, and would have the summary refused as well.
import type * as SessionV1 from "@zodezidez/schema/v1/session"

type Message = SessionV1.WithParts

const LEFT_OUT = "[Left out, because the model provider refused the request that held it]"

const CONTENT = new Set(["text", "reasoning", "tool"])

/** Whether the provider has begun to answer, and so taken everything before. */
export const isAnswer = ({ info, parts }: Message) =>
  info.role === "assistant" && parts.some(({ type }) => CONTENT.has(type))

const withoutResult = (part: SessionV1.Part): SessionV1.Part => {
  if (part.type !== "tool") return part
  const { state } = part
  if (state.status === "completed") return { ...part, state: { ...state, output: LEFT_OUT, attachments: [] } }
  return state.status === "error" ? { ...part, state: { ...state, error: LEFT_OUT } } : part
}

/** With a note for each result and each prompt that came since the newest answer. Without one, nothing else is left to tell. */
export const onlyAccepted = (history: ReadonlyArray<Message>): ReadonlyArray<Message> => {
  const newest = history.findLastIndex(isAnswer)
  if (newest < 0) return history
  return history.map((message, index) => {
    if (index < newest) return message
    if (index === newest) return { ...message, parts: message.parts.map(withoutResult) }
    const texts = message.parts.filter((part) => part.type === "text").slice(0, 1)
    return { ...message, parts: texts.map((part) => ({ ...part, text: LEFT_OUT })) }
  })
}
