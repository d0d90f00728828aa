// The execution settings as their form holds them: flat, with the defaults filled in, and numbers as they were typed.
import type { ExecutionSettings } from "../../../bridge/records/agent-settings.ts"

export type ExecutionDraft = ReturnType<typeof draftOf>

export const draftOf = ({ compaction, toolOutput, imageAttachment, ...stored }: ExecutionSettings) => ({
  shell: stored.shell ?? "",
  snapshot: stored.snapshot ?? true,
  subagentDepth: String(stored.subagentDepth ?? 1),
  auto: compaction?.auto ?? true,
  prune: compaction?.prune ?? false,
  tailTurns: String(compaction?.tailTurns ?? 2),
  maxLines: String(toolOutput?.maxLines ?? 2000),
  maxBytes: String(toolOutput?.maxBytes ?? 51_200),
  autoResize: imageAttachment?.autoResize ?? true,
  maxWidth: String(imageAttachment?.maxWidth ?? 2000),
  maxHeight: String(imageAttachment?.maxHeight ?? 2000),
  maxBase64Bytes: String(imageAttachment?.maxBase64Bytes ?? 5_242_880),
})

/** An empty field travels as null, for the host to refuse by name. As a number it would be 0, which some accept. */
const typedNumber = (text: string) => (text.trim() === "" ? null : Number(text)) as number

const settingsOf = (draft: ExecutionDraft) => ({
  shell: draft.shell.trim(),
  snapshot: draft.snapshot,
  subagentDepth: typedNumber(draft.subagentDepth),
  compaction: { auto: draft.auto, prune: draft.prune, tailTurns: typedNumber(draft.tailTurns) },
  toolOutput: { maxLines: typedNumber(draft.maxLines), maxBytes: typedNumber(draft.maxBytes) },
  imageAttachment: {
    autoResize: draft.autoResize,
    maxWidth: typedNumber(draft.maxWidth),
    maxHeight: typedNumber(draft.maxHeight),
    maxBase64Bytes: typedNumber(draft.maxBase64Bytes),
  },
})

/** The settings that differ from what the form was shown. The file may have been edited by hand since. */
export function changedSettings(draft: ExecutionDraft, shown: ExecutionDraft): ExecutionSettings {
  return difference(settingsOf(draft), settingsOf(shown))
}

function difference(settings: object, others: object): object {
  const known = new Map(Object.entries(others))
  return Object.fromEntries(
    Object.entries(settings).flatMap(([key, value]) => {
      if (typeof value !== "object" || !value) return value === known.get(key) ? [] : [[key, value]]
      const inner = difference(value, known.get(key))
      return Object.keys(inner).length > 0 ? [[key, inner]] : []
    }),
  )
}
