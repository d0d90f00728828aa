// How a row names and sums up a rule.
import type { ProjectRule } from "../../../bridge/records/agent-settings.ts"

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** A cut never leaves half of a surrogate pair. */
const cut = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, "")

/** The file's name. A file named by a UUID says nothing, so its first line speaks for it. */
export function ruleTitle({ source, content = "" }: ProjectRule): string {
  const name = (source.split(/[/\\]/).at(-1) || source).replace(/\.md$/i, "")
  if (!UUID.test(name)) return name
  const [firstLine = ""] = content.trim().split(/\r?\n/, 1)
  return cut(firstLine, 72) || "Правило"
}

export const ruleSummary = ({ content = "" }: ProjectRule) =>
  cut(content.trim().replace(/\s+/g, " "), 160) || "Подключённый источник инструкций"

/** A file that is too large or unreadable comes without its text: a save from an empty editor would replace it. */
export const hasEditor = (rule: ProjectRule) => rule.editable && rule.content !== undefined
