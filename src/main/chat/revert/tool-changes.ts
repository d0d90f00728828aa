// The file changes that tools have recorded in messages. Only these are the agent's own: the server's diffs of a turn
// also hold what the user did meanwhile.
import type { ServerMessage } from "../model/chat-message.ts"
import { vcsFileDiff } from "../model/file-diff.ts"
import { fieldsOf, type Loose, recordsOf, stringOf, textOf } from "../model/loose.ts"
import { createdText, createsFile } from "./git-patch.ts"

/** What a "replaced" file was like, also a deleted or moved one, only the server's snapshot knows. */
export type FileChange =
  | {
      readonly status: "added" | "replaced"
      readonly file: string
      /** What the whole file held then. Nothing where it was gone. */
      readonly text: string | undefined
    }
  | { readonly status: "modified"; readonly file: string; readonly patch: string }

const changed = (status: "added" | "replaced", file: string | undefined, text?: string): FileChange[] =>
  file ? [{ status, file, text }] : []

const modified = (file: string | undefined, patch: string | undefined): FileChange[] =>
  file && patch ? [{ status: "modified", file, patch }] : []

function changesOfPart({ type, tool, state }: Loose): FileChange[] {
  if (type !== "tool") return []
  const { input, metadata: reported } = fieldsOf(state)
  const metadata = fieldsOf(reported)
  switch (tool) {
    case "write":
      return changed(
        metadata.exists === false ? "added" : "replaced",
        textOf(metadata.filepath),
        stringOf(fieldsOf(input).content),
      )
    case "edit": {
      const diff = vcsFileDiff(fieldsOf(metadata.filediff))
      const isNew = diff?.status === "added" || createsFile(diff?.patch ?? "")
      return isNew ? changed("added", diff?.file, createdText(diff?.patch ?? "")) : modified(diff?.file, diff?.patch)
    }
    case "apply_patch":
      return recordsOf(metadata.files).flatMap((step) => {
        // Outside Git `relativePath` is relative to "/".
        const file = textOf(step.filePath) ?? textOf(step.relativePath)
        const patch = stringOf(step.patch)
        if (step.type === "update") return modified(file, patch)
        return step.type === "add" ? changed("added", file, createdText(patch ?? "")) : changed("replaced", file)
      })
    default:
      return []
  }
}

/** Oldest first. */
export const toolChanges = (messages: readonly ServerMessage[]) =>
  messages.flatMap(({ parts }) => parts.flatMap(changesOfPart))
