// A conversation as plain text, parted into the head that is summarised and the recent end that is kept word for word.
import type { ToolContent } from "@zodezidez/schema/llm"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import * as Cut from "../../util/cut.ts"
import * as Token from "../../util/token.ts"
import { describe } from "../attachment.ts"

const OUTPUT_LIMIT = 2000

/**
 * The marker comes on top of the limit, so a shortened text can be slightly longer than 2000
 * characters.
 */
const shorten = (text: string) => (text.length <= OUTPUT_LIMIT ? text : `${Cut.head(text, OUTPUT_LIMIT)}\n[truncated]`)

export const serializeToolContent = (content: ReadonlyArray<ToolContent>) =>
  content.map((item) => (item.type === "text" ? item.text : describe({ mime: item.mime, name: item.name }))).join("\n")

const linesOf = (item: SessionMessage.AssistantContent) => {
  if (item.type === "text") return [`[Assistant]: ${item.text}`]
  if (item.type === "reasoning") return item.text ? [`[Assistant reasoning]: ${item.text}`] : []
  const { name, state } = item
  // A pending call's input is printed as it stands; later states go through JSON, since an object
  // in a template would read "[object Object]".
  const call = `[Assistant tool call]: ${name}(${state.status === "pending" ? state.input : JSON.stringify(state.input)})`
  if (state.status === "completed") return [call, `[Tool result]: ${shorten(serializeToolContent(state.content))}`]
  return state.status === "error" ? [call, `[Tool error]: ${state.error.message}`] : [call]
}

export const serialize = (message: SessionMessage.Message): string => {
  switch (message.type) {
    case "user":
      return [`[User]: ${message.text}`, ...(message.files ?? []).map(describe)].join("\n")
    case "assistant":
      return message.content.flatMap(linesOf).join("\n")
    case "system":
      return `[System update]: ${message.text}`
    case "synthetic":
      return `[Synthetic context]: ${message.text}`
    case "shell":
      return `[Shell]: ${message.command}\n${shorten(message.output)}`
    case "agent-switched":
    case "model-switched":
    case "compaction":
      // select drops empty texts, so these leave no blank paragraph. The summary and recent text
      // of an earlier compaction are added by compaction.ts itself.
      return ""
  }
}

const join = (texts: ReadonlyArray<string>) => texts.filter(Boolean).join("\n\n")

/** Keeps the newest so many tokens. Nothing when the messages have no text. */
export const select = (messages: ReadonlyArray<SessionMessage.Message>, tokens: number) => {
  const texts = messages.map(serialize).filter(Boolean)
  if (texts.length === 0) return undefined
  let left = tokens
  // Walks from the newest message back. The first one that exceeds the budget is split, and
  // everything before it goes to the head.
  for (const [index, text] of [...texts.entries()].reverse()) {
    if (Token.estimate(text) > left) {
      const kept = Cut.tail(text, left * Token.CHARACTERS_PER_TOKEN)
      // Measured by what was really kept, so no character is lost or doubled when the cut yields
      // less than asked: with "abc" kept, "[User]: 😀" remains.
      const older = text.slice(0, text.length - kept.length)
      return { head: join([...texts.slice(0, index), older]), recent: join([kept, ...texts.slice(index + 1)]) }
    }
    left -= Token.estimate(text)
  }
  // An empty head tells the caller that everything fitted into the budget.
  return { head: "", recent: join(texts) }
}
