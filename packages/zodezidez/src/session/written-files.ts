// Which files the tools of an answer have written, moved or deleted, by the records of their calls. Snapshots tell more,
// since commands change files too, but they leave some files out.
import { realOrGiven } from "@zodezidez/core/util/real-path"
import { optional } from "@zodezidez/schema/base"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Option, Schema } from "effect"

const text = Schema.String
const foundAt = optional(Schema.Finite)
const step = Schema.Struct({ type: text, filePath: text, movePath: optional(text), patch: optional(text), foundAt })
const readInput = Schema.decodeUnknownOption(Schema.Struct({ content: text }))
const readWrite = Schema.decodeUnknownOption(Schema.Struct({ filepath: text, exists: Schema.Boolean }))
const readEdit = Schema.decodeUnknownOption(
  Schema.Struct({ filediff: Schema.Struct({ file: text, patch: text, foundAt }) }),
)
const readPatch = Schema.decodeUnknownOption(Schema.Struct({ files: Schema.Array(step) }))

export interface Change {
  readonly file: string
  /** Whether there was no such file before. */
  readonly isNew: boolean
  readonly isGone?: boolean
  /** When the file had changed last before. */
  readonly foundAt?: number | undefined
  /** What the whole file held then, or else how it differed, where that is known. */
  readonly text?: string | undefined
  readonly patch?: string | undefined
}

const isCreation = (patch: string) => /^@@ -0,0 /m.test(patch)

export const changesOf = (part: V1.Part): ReadonlyArray<Change> => {
  if (part.type !== "tool" || part.state.status !== "completed") return []
  const { input, metadata } = part.state
  switch (part.tool) {
    case "write":
      return Option.toArray(readWrite(metadata)).map(({ filepath, exists }) => ({
        file: filepath,
        isNew: !exists,
        text: Option.getOrUndefined(readInput(input))?.content,
      }))
    case "edit":
      return Option.toArray(readEdit(metadata)).map(({ filediff }) => ({
        ...filediff,
        isNew: isCreation(filediff.patch),
      }))
    case "apply_patch":
      return Option.toArray(readPatch(metadata)).flatMap(({ files }) =>
        files.flatMap(({ type, filePath: file, movePath, ...known }): ReadonlyArray<Change> => {
          if (type === "update" || type === "add") return [{ file, isNew: type === "add", ...known }]
          const gone = { file, isNew: false, isGone: true }
          return movePath === undefined ? [gone] : [gone, { file: movePath, isNew: true }]
        }),
      )
    default:
      return []
  }
}

/** A file at its real path, with its changes, and the snapshot with which the first one's step began; empty without one. */
export interface Written {
  readonly file: string
  readonly changes: ReadonlyArray<Change>
  readonly hash: string
}

/** Whether a file changed while a tool ran. The clock of a file may lag by a tick. */
const isDuring = ({ state }: V1.ToolPart, changedAt: number) =>
  state.status !== "pending" &&
  changedAt >= state.time.start - 20 &&
  changedAt <= ("end" in state.time ? state.time.end : Number.POSITIVE_INFINITY)

/** What some of the parts have written. The others tell how their steps began. */
export const writtenFiles = async (
  some: ReadonlyArray<V1.Part>,
  all: ReadonlyArray<V1.Part>,
): Promise<ReadonlyArray<Written>> => {
  const starts = new Map(all.flatMap((part) => (part.type === "step-start" ? [[part.messageID, part.snapshot]] : [])))
  const tools = some.filter((part) => part.type === "tool")
  const commands = tools.filter(({ tool }) => tool === "bash")
  const own = tools.flatMap((part) => changesOf(part).map(({ foundAt, ...change }) => ({ part, foundAt, change })))
  const changes = own.map(({ part: { messageID }, foundAt, change }) => {
    const wasChangedBy = (part: V1.ToolPart) => foundAt !== undefined && isDuring(part, foundAt)
    // An edit of what a command had made tells nothing of the file from before. One beside a command may have made it too.
    const isUnknown =
      commands.some(wasChangedBy) &&
      !own.some((other) => other.change !== change && other.change.file === change.file && wasChangedBy(other.part))
    return { ...change, ...(isUnknown && { patch: undefined }), hash: starts.get(messageID) ?? "" }
  })
  // A tool may have reached the file through a link.
  const files = await Promise.all(changes.map(({ file }) => realOrGiven(file)))
  return Map.groupBy(changes.keys(), (index) => files[index]!)
    .entries()
    .map(([file, indices]) => ({
      file,
      changes: indices.map((index) => changes[index]!),
      hash: changes[indices[0]!]!.hash,
    }))
    .toArray()
}

/** Whether a command has run in a step that no snapshot ends, as on a full disk: nobody knows what it has changed. */
export const hasUnrecordedCommand = (parts: ReadonlyArray<V1.Part>) => {
  const steps = new Set(
    parts.flatMap((part) => (part.type === "step-finish" && !part.snapshot ? [part.messageID] : [])),
  )
  return parts.some((part) => part.type === "tool" && part.tool === "bash" && steps.has(part.messageID))
}
