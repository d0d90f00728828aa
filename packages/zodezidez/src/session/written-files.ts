// Which files the tools of an answer have written, moved or deleted, by the records of their calls. Snapshots tell more,
// since commands change files too, but they leave some files out.
import { optional } from "@zodezidez/schema/base"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Option, Schema } from "effect"

const text = Schema.String
const step = Schema.Struct({ type: text, filePath: text, movePath: optional(text) })
const readWrite = Schema.decodeUnknownOption(Schema.Struct({ filepath: text, exists: Schema.Boolean }))
const readEdit = Schema.decodeUnknownOption(Schema.Struct({ filediff: Schema.Struct({ file: text, patch: text }) }))
const readPatch = Schema.decodeUnknownOption(Schema.Struct({ files: Schema.Array(step) }))

interface Change {
  readonly file: string
  /** Whether there was no such file before. */
  readonly isNew: boolean
}

const changesOf = (part: V1.Part): ReadonlyArray<Change> => {
  if (part.type !== "tool" || part.state.status !== "completed") return []
  const { metadata } = part.state
  switch (part.tool) {
    case "write":
      return Option.toArray(readWrite(metadata)).map(({ filepath, exists }) => ({ file: filepath, isNew: !exists }))
    case "edit":
      return Option.toArray(readEdit(metadata)).map(({ filediff: { file, patch } }) => ({
        file,
        isNew: /^@@ -0,0 /m.test(patch),
      }))
    case "apply_patch":
      return Option.toArray(readPatch(metadata)).flatMap(({ files }) =>
        files.flatMap(({ type, filePath, movePath }) => [
          { file: filePath, isNew: type === "add" },
          ...(movePath === undefined ? [] : [{ file: movePath, isNew: true }]),
        ]),
      )
    default:
      return []
  }
}

/** A file with its first change, and the snapshot with which that step began; empty without one. */
export interface Written extends Change {
  readonly hash: string
}

/** What some of the parts have written. The others tell how their steps began. */
export const writtenFiles = (some: ReadonlyArray<V1.Part>, all: ReadonlyArray<V1.Part>): ReadonlyArray<Written> => {
  const starts = new Map(all.flatMap((part) => (part.type === "step-start" ? [[part.messageID, part.snapshot]] : [])))
  const written = new Map<string, Written>()
  for (const part of some) {
    const hash = starts.get(part.messageID) ?? ""
    for (const change of changesOf(part)) if (!written.has(change.file)) written.set(change.file, { ...change, hash })
  }
  return [...written.values()]
}

/** Whether a command has run in a step that no snapshot ends, as on a full disk: nobody knows what it has changed. */
export const hasUnrecordedCommand = (parts: ReadonlyArray<V1.Part>) => {
  const steps = new Set(
    parts.flatMap((part) => (part.type === "step-finish" && !part.snapshot ? [part.messageID] : [])),
  )
  return parts.some((part) => part.type === "tool" && part.tool === "bash" && steps.has(part.messageID))
}
