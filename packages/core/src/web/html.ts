// What a model reads of a web page: its text, or the whole of it as Markdown.
import { join } from "node:path"
import { Worker } from "node:worker_threads"
import { Effect } from "effect"
import { Parser } from "htmlparser2"

const unread = new Set(["script", "style", "noscript", "iframe", "object", "embed"])

export const toText = (html: string) => {
  const texts: Array<string> = []
  /** How many elements are open from the outermost unread one on. */
  let depth = 0
  const parser = new Parser({
    onopentag: (name) => {
      if (depth > 0 || unread.has(name)) depth++
    },
    onclosetag: () => {
      if (depth > 0) depth--
    },
    ontext: (text) => {
      if (depth === 0) texts.push(text)
    },
  })
  parser.end(html)
  return texts.join("").trim()
}

/** A large page takes seconds, so a thread of its own does the work. Interrupting it ends the thread. */
export const toMarkdown = (html: string): Effect.Effect<string, Error> =>
  Effect.callback((resume) => {
    const worker = new Worker(join(import.meta.dirname, "markdown-worker.ts"), { workerData: html })
    worker.once("message", (markdown: string) => resume(Effect.succeed(markdown)))
    worker.once("error", (error: Error) => resume(Effect.fail(error)))
    return Effect.promise(() => worker.terminate())
  })
