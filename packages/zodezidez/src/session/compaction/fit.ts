// Retells a history to the model that is to sum it up, once that model has refused it: in one plain text, as the messages
// themselves may be what was refused, and ever shorter. The longest texts lose their middle first, whether the user pasted
// them, the model wrote them into a file or a tool gave them.
import * as Token from "@zodezidez/core/util/token"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ModelMessage } from "ai"

/** Texts of fewer tokens stay whole. */
const SHORT = 500

/** What stays from attempt to attempt of a history that was too large. Nobody may know how large the context really is. */
const SHARES = [1 / 2, 1 / 8, 1 / 32]

const shorten = (text: string, tokens: number) => {
  const starts = Token.starts(text)
  return starts.length > tokens ? Token.withoutMiddle(text, starts, tokens) : text
}

const shortenAll = (value: unknown, tokens: number): unknown => {
  if (typeof value === "string") return shorten(value, tokens)
  if (Array.isArray(value)) return value.map((item) => shortenAll(item, tokens))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, shortenAll(item, tokens)]))
}

type Part = Exclude<ModelMessage["content"], string>[number]

/** Without the model's thoughts. */
const partText = (part: Part) => {
  if (part.type === "text") return part.text
  if (part.type === "tool-call") return `${part.toolName}(${JSON.stringify(part.input)})`
  if (part.type !== "tool-result") return ""
  const { output } = part
  return "value" in output && typeof output.value === "string" ? output.value : JSON.stringify(output)
}

const tell = (messages: ReadonlyArray<ModelMessage>) =>
  messages
    .map(({ role, content }) => [role, typeof content === "string" ? content : content.map(partText).join("\n")])
    .flatMap(([role, text]) => (text ? [`[${role}]: ${text}`] : []))
    .join("\n\n")

const sizeOf = (text: string) => Token.starts(text).length

/** Each in at most so many tokens, until one is no shorter than the one before. What was accepted is told once, as a whole. */
export function* retellings(messages: ReadonlyArray<ModelMessage>, tokens: number, isAccepted: boolean) {
  const whole = tell(messages)
  const size = sizeOf(whole)
  let last: string | undefined
  for (const share of isAccepted ? [1] : SHARES) {
    const room = Math.max(SHORT, Math.floor(Math.min(tokens, size * share)))
    let fitting = messages
    for (let most = Math.floor(room / 2); most >= SHORT && sizeOf(tell(fitting)) > room; most = Math.floor(most / 2)) {
      fitting = shortenAll(fitting, most) as ReadonlyArray<ModelMessage>
    }
    const text = shorten(tell(fitting), room)
    if (text === last) return
    last = text
    yield text
  }
}
