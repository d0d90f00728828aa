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
  return `${length} messages: ${perDelta.toFixed(4)} ms a delta (aim: under 0.2), ${replaced} other messages replaced`
}

export async function bench() {
  // The first round pays for compiling.
  measure(20)
  return [measure(20), measure(2000)]
}
