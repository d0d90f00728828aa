// The process that reads one document. A thread parses while the main one watches memory and time: the parsers never
// yield, and their buffers lie outside the heap that Node can limit. The parent kills it after its first answer.
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads"

export interface ReaderTask {
  readonly file: string
  readonly extension: string
  readonly maxBytes: number
  readonly maxSeconds: number
}

export type ReaderAnswer = { readonly text: string } | { readonly error: string }

const failure = (error: unknown) => ({ error: error instanceof Error ? error.message : String(error) })

const watch = (task: ReaderTask) => {
  const answer = (message: ReaderAnswer) => process.send?.(message)
  // An ordinary exit would wait for the thread.
  process.on("disconnect", () => process.kill(process.pid, "SIGKILL"))
  new Worker(import.meta.filename, { workerData: task })
    .on("message", answer)
    .on("error", (error) => answer(failure(error)))
  setTimeout(
    () => answer({ error: `Reading the document took more than ${task.maxSeconds} seconds.` }),
    task.maxSeconds * 1000,
  )
  setInterval(() => {
    if (process.memoryUsage.rss() > task.maxBytes) answer({ error: "Reading the document needs too much memory." })
  }, 25)
}

const read = async ({ file, extension }: ReaderTask) => {
  const { boundedDocumentOutput, extractDocument } = await import("./document-text.ts")
  return { text: boundedDocumentOutput(await extractDocument(file, extension)) }
}

if (isMainThread) watch(JSON.parse(process.argv[2]!))
// Caught in the thread: a library's own kind of error loses its message on the way out.
else parentPort?.postMessage(await read(workerData).catch(failure))
