/** The entry of the highlighter's worker: answers each question of the page once. */
import type { Answer, Question, Task } from "./messages.ts"
import { startTokenizer, tokenize } from "./tokenizer.ts"

/**
 * Open tokenizers under the numbers the page chose. An entry stays until its "close" task, so a
 * stream that is never closed is held as long as the worker runs.
 */
const streams = new Map<number, Awaited<ReturnType<typeof startTokenizer>>>()

async function perform(task: Task): Promise<unknown> {
  switch (task.type) {
    case "tokenize":
      return tokenize(task.text, task.language, task.theme)
    case "open":
      streams.set(task.stream, await startTokenizer(task.language, task.theme))
      return undefined
    case "enqueue": {
      const stream = streams.get(task.stream)
      if (!stream) throw new Error("The stream is closed")
      return stream.enqueue(task.chunk)
    }
    case "close":
      return streams.delete(task.stream)
  }
}

const answer = (message: Answer) => postMessage(message)

// Tasks are not queued: each starts as its message arrives, so a quick one may be answered before
// an earlier slow one. The id pairs them up.
addEventListener("message", ({ data: { id, task } }: MessageEvent<Question>) => {
  perform(task).then(
    (value) => answer({ id, value }),
    (error: unknown) => answer({ id, error: String(error) }),
  )
})
