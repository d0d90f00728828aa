// The tool that turns a staged document into text. A small archive can unpack to gigabytes, so the parsing happens in
// a process of its own (`document-reader.ts`), with limits on memory and time.
import { fork } from "node:child_process"
import { extname, join } from "node:path"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import type { ToolDefinition } from "@zodezidez-ai/plugin"
import type { ReaderAnswer, ReaderTask } from "./document-reader.ts"
import { stagedDocument } from "./staged-document.ts"

/**
 * 1 GiB of resident memory for the whole reader process, and one minute from the moment its watch
 * begins.
 */
const LIMITS = { maxBytes: 1024 * 1024 * 1024, maxSeconds: 60 }

// TypeScript beside the source, JavaScript beside the bundle.
const reader = join(import.meta.dirname, `document-reader${extname(import.meta.filename)}`)

const cancelled = () => new Error("Reading the document was cancelled.")

/**
 * Several events can end the wait: an answer, a failed start, the end of the process or a
 * cancellation. The first one settles the promise, and later ones change nothing, so the close
 * that follows an answer does no harm.
 */
export const readInChild = async (task: ReaderTask, abort: AbortSignal) => {
  // A signal that has already fired doesn't fire again for a new listener, so it has to be asked
  // first.
  if (abort.aborted) throw cancelled()
  // The empty `execArgv` keeps the parent's Node flags from being passed on. Answers come over the
  // IPC channel alone, as the other streams are ignored.
  const child = fork(reader, [JSON.stringify(task)], {
    env: childEnvironment(),
    execArgv: [],
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  })
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const cancel = () => reject(cancelled())
  abort.addEventListener("abort", cancel)
  child.on("message", (answer: ReaderAnswer) =>
    "text" in answer ? resolve(answer.text) : reject(new Error(answer.error)),
  )
  child.on("error", reject)
  child.on("close", (code, signal) => reject(new Error(`The document reader ended unexpectedly (${signal ?? code}).`)))
  try {
    return await promise
  } finally {
    abort.removeEventListener("abort", cancel)
    // Needed after a success too: the reader's memory timer would keep it running.
    child.kill("SIGKILL")
  }
}

export const readDocumentTool = {
  description:
    "Reads text and tables from a staged PDF, DOCX, XLSX, or CSV document. The path must be workspace-relative and " +
    "under .zodezidez/documents. Use this instead of the normal read tool for staged documents.",
  args: { path: { type: "string", description: "Workspace-relative path to a document under .zodezidez/documents" } },
  // The path is checked before anyone is asked, so the question names the real file relative to
  // the project, even if the model named a link to it. A refusal throws here, before a process is
  // started.
  async execute(args, { directory, ask, abort }) {
    const { file, path, extension } = await stagedDocument(args?.path, directory)
    await ask({ permission: "read", patterns: [path], always: ["*"], metadata: {} })
    return { title: path, output: await readInChild({ file, extension, ...LIMITS }, abort), metadata: { path } }
  },
} satisfies ToolDefinition
