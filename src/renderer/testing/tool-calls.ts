/** Tool calls for tests, with their arguments and metadata as objects. */
import type { PresentedToolBlock } from "../chat-state/presented-message.ts"
import { toolBlock } from "./records.ts"

/**
 * Apart from `metadata`, fields keep their record form, so an `input` here is JSON text.
 */
type Fields = Partial<Omit<PresentedToolBlock, "metadata">> & { metadata?: object }

/**
 * Counts on through all tests of the loaded module, so ids differ but their numbers depend on
 * earlier calls.
 */
let lastID = 0

export function call(name: string, input?: object, { metadata, ...fields }: Fields = {}): PresentedToolBlock {
  // Left-out arguments become an empty text, while an empty object becomes "{}".
  const json = (value?: object) => (value ? JSON.stringify(value) : "")
  return toolBlock(`call-${++lastID}`, name, { input: json(input), metadata: json(metadata), ...fields })
}

export const read = (filePath: string, fields?: Fields) => call("read", { filePath }, fields)
export const edit = (filePath: string, fields?: Fields) => call("edit", { filePath }, fields)
export const bash = (command: string, fields?: Fields) => call("bash", { command }, fields)

/**
 * Passed as `fields`, as in `bash("npm test", running)`, in place of the default completed status.
 */
export const failed = { status: "error" } as const
export const running = { status: "running" } as const
