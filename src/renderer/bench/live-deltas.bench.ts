// What one streamed delta costs on its way through router, overlay and reducer, in a long chat and in a short one.
import { createLiveChat } from "../testing/live-chat.ts"
import { assistantMessage, userMessage } from "../testing/records.ts"

const deltas = 10_000

function measure(length: number) {
  const history = Array.from({ length }, (_, index) =>
    (index % 2 ? assistantMessage : userMessage)(`m${index}`, "Текст"),
  )
  const { chat, push } = createLiveChat(history)
  push({ type: "message-role", messageID: "answer", role: "assistant" })

  const started = performance.now()
  for (let sent = 0; sent < deltas; sent++) {
    push({ type: "assistant-delta", messageID: "answer", partID: "text", partType: "text", delta: "слово " })
  }
  const perDelta = (performance.now() - started) / deltas

  if (chat.messages.at(-1)?.text !== "слово ".repeat(deltas).trim()) throw new Error("The answer did not arrive whole")
  const replaced = history.filter((message, index) => chat.messages[index] !== message).length
  if (replaced > 0) throw new Error(`${replaced} other messages were replaced`)
  return perDelta * 1000
}

export async function bench() {
  // The first round pays for compiling.
  measure(20)
  const baseline = ["20 messages", measure(20)] as const
  return [
    { what: "a delta into a chat of 2,000 messages", value: measure(2000), unit: "µs", baseline, aim: { most: 200 } },
  ]
}
