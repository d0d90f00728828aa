/** The page's end of the highlighter: starts the worker at the first question and matches its answers. */
import type { HighlighterTheme } from "../appearance/code-theme-presets.ts"
import type { CodeLanguage } from "./languages.ts"
import type { CodeToken, StreamedTokens, StreamingCodeTokenizer } from "./tokens.ts"
import type { Answer, Question, Task } from "./worker/messages.ts"

/**
 * Questions still in flight, by id. An entry leaves when its answer arrives or when the worker
 * fails.
 */
const waiting = new Map<number, PromiseWithResolvers<unknown>>()
let worker: Worker | undefined
/**
 * Numbers both questions and streams and is not reset with the worker, so a stream opened in a
 * stopped worker can never be mistaken for one in its successor.
 */
let lastID = 0

function startWorker(): Worker {
  const started = new Worker(new URL("./worker/main.ts", import.meta.url), { type: "module", name: "highlighter" })
  started.addEventListener("message", ({ data }: MessageEvent<Answer>) => {
    const question = waiting.get(data.id)
    waiting.delete(data.id)
    if ("error" in data) question?.reject(new Error(data.error))
    else question?.resolve(data.value)
  })
  started.addEventListener("error", () => {
    // The next question starts a new worker.
    started.terminate()
    worker = undefined
    // A terminated worker answers nothing more, so without this every caller still waiting would
    // hang.
    for (const question of waiting.values()) question.reject(new Error("The highlighter stopped"))
    waiting.clear()
  })
  return started
}

async function ask<Value>(task: Task): Promise<Value> {
  worker ??= startWorker()
  const id = ++lastID
  const question = Promise.withResolvers<unknown>()
  waiting.set(id, question)
  worker.postMessage({ id, task } satisfies Question)
  // The cast is unchecked: each caller must name the type that the worker returns for its task.
  return (await question.promise) as Value
}

export function tokenizeCode(text: string, language: CodeLanguage, theme: HighlighterTheme): Promise<CodeToken[]> {
  return ask({ type: "tokenize", text, language, theme })
}

export async function createStreamingCodeTokenizer(
  language: CodeLanguage,
  theme: HighlighterTheme,
): Promise<StreamingCodeTokenizer> {
  const stream = ++lastID
  // The worker registers the stream only once its tokenizer has started. A chunk sent before this
  // answer could find no stream and fail, so the tokenizer is handed out afterwards.
  await ask({ type: "open", stream, language, theme })
  return {
    enqueue: (chunk) => ask<StreamedTokens>({ type: "enqueue", stream, chunk }),
    // Closing fails only with the worker, and then nothing is held any more.
    close: () => void ask({ type: "close", stream }).catch(() => {}),
  }
}
