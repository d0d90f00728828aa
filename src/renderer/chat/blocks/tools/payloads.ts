/** What an opened tool call shows: the content read or written, the diff of each file, or the raw output. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { countDiffLines, type DiffCounts, stripDiffHeaders } from "../../../render/code/diff.ts"
import { type CodeLanguage, languageForPath } from "../../../render/code/languages.ts"
import { toolFilePaths } from "../activity/call-files.ts"
import { describeToolCall } from "../activity/describe.ts"
import {
  firstNumber,
  firstText,
  metadataDiff,
  type ParsedCall,
  parseCall,
  perBlock,
  stringOf,
} from "../activity/parsed-call.ts"
import { FILE_HEADER, INDEX_HEADER, normalizePatchPath, shownName } from "../activity/paths.ts"
import { countedNoun } from "../activity/summary.ts"
import { refusalNotice } from "./error-notice.ts"

/**
 * One card of an opened call. Ids are distinct within a call only, since "preview" and "output"
 * recur from call to call.
 */
export interface ToolPayload {
  id: string
  title: string
  filePath: string
  /**
   * Counts for the whole change, even where the text below was cut.
   */
  diff?: DiffCounts
  text: string
  language: CodeLanguage
  /** For a patch: the language of the patched file. */
  diffLanguage?: CodeLanguage
  height: "sm" | "md" | "lg"
  /**
   * The file's line number of the first shown line. It is set only for a read whose metadata
   * carries the text to display.
   */
  lineStart?: number
}

/**
 * Limits in lines for previews and patches. Raw output is not cut.
 */
const MAX_LINES = { read: 80, written: 40, diff: 260 }

/**
 * File content wins over raw output, which shows only when there is none. A failed edit thus still
 * shows the change it asked for, not its error.
 */
export const toolPayloads = perBlock((tool): ToolPayload[] => {
  const files = filePayloads(parseCall(tool))
  if (files.length > 0) return files
  const output = outputPayload(tool)
  return output ? [output] : []
})

export function outputPayload(tool: ToolBlock): ToolPayload | undefined {
  // The refusal sentence replaces the server's raw answer. The output in the metadata is a last
  // resort, for a call whose own output is empty.
  const text = refusalNotice(tool) || tool.output || firstText(parseCall(tool).metadata, "output")
  if (!text) return undefined
  const { filePath } = describeToolCall(tool)
  const language = outputLanguage(tool, text.trim(), languageForPath(filePath))
  return { id: "output", title: outputTitle(tool), filePath, text, language, height: "lg" }
}

function outputTitle({ name, status }: ToolBlock): string {
  if (status === "error") return "Ошибка"
  if (name === "grep") return "Совпадения"
  return name === "glob" ? "Файлы" : "Ответ"
}

/**
 * Expects trimmed text, because the JSON test looks at the outermost characters.
 */
function outputLanguage(tool: ToolBlock, text: string, fileLanguage: CodeLanguage | undefined): CodeLanguage {
  // An error message is no code, whatever file the call was about.
  if (tool.status === "error") return "text"
  if (["edit", "write", "apply_patch"].includes(tool.name)) return fileLanguage ?? "diff"
  // A guess without parsing: "[1]" begins and ends with a matching pair, so it is shown as JSON.
  return ["{}", "[]"].includes(`${text[0]}${text.at(-1)}`) ? "json" : (fileLanguage ?? "text")
}

/**
 * An empty list tells toolPayloads to fall back to the raw output.
 */
function filePayloads(call: ParsedCall): ToolPayload[] {
  const { tool, input, display } = call
  switch (tool.name) {
    case "read": {
      // The display text is shown as it is, while raw output must first lose its wrapper and line
      // numbers in readBody.
      const shown = display?.type === "file" ? stringOf(display.text) : undefined
      if (shown?.trim()) {
        return [{ ...preview(tool, shown, MAX_LINES.read), lineStart: firstNumber(display, "lineStart") ?? 1 }]
      }
      // A refused read has an answer but no file content, so it is left to outputPayload.
      return tool.output && !refusalNotice(tool) ? [preview(tool, readBody(tool.output), MAX_LINES.read)] : []
    }
    case "write": {
      const content = stringOf(input?.content)
      return content?.trim() ? [{ ...preview(tool, content, MAX_LINES.written), height: "md" }] : []
    }
    case "edit": {
      // Sources go from best to worst: the diff in the metadata, a diff in the input, the old and
      // new strings, then the output.
      const patch = metadataDiff(call) || firstText(input, "diff")
      if (patch) return patchPayloads(tool, patch)
      const before = firstText(input, "oldString", "oldText")
      const after = firstText(input, "newString", "newText")
      // A missing side leaves an empty line under its heading, as when text is only added.
      const text = before || after ? ["--- было", before, "+++ стало", after].join("\n") : tool.output
      return text ? [preview(tool, text, MAX_LINES.diff)] : []
    }
    case "apply_patch": {
      const patch = metadataDiff(call) || firstText(input, "patchText", "patch")
      return patch ? patchPayloads(tool, patch) : []
    }
    default:
      return []
  }
}

function preview(tool: ToolBlock, text: string, maxLines: number): ToolPayload {
  const { fileName, filePath, diff } = describeToolCall(tool)
  const language = languageForPath(filePath) ?? "text"
  return { id: "preview", title: fileName, filePath, diff, text: cutToLines(text, maxLines), language, height: "lg" }
}

function patchPayloads(tool: ToolBlock, patch: string): ToolPayload[] {
  const sections = splitByFile(patch)
  // Several sections give one card each. A single one, or none, keeps the patch whole in one card.
  if (sections.length > 1) {
    return sections.map(({ path, text }, index) => {
      const title = shownName(path)
      // The index keeps ids apart when two folders hold files of the same name. The lines are
      // counted before shownPatch cuts the text.
      return { id: `preview:${index}:${title}`, title, diff: countDiffLines(text), ...shownPatch(path, text) }
    })
  }
  const { fileName, filePath, diff } = describeToolCall(tool)
  // Counted from the call and not from the sections, as a patch that could not be split may still
  // touch several files.
  const files = toolFilePaths(tool).length
  return [
    {
      id: "preview",
      title: files > 1 ? countedNoun("editing", files) : fileName,
      diff,
      ...shownPatch(filePath, patch),
    },
  ]
}

function shownPatch(filePath: string, patch: string) {
  // Headers go first, so that they don't use up the line limit.
  const text = cutToLines(stripDiffHeaders(patch), MAX_LINES.diff)
  return { filePath, text, language: "diff", diffLanguage: languageForPath(filePath) ?? "text", height: "lg" } as const
}

function splitByFile(patch: string): { path: string; text: string }[] {
  const sections: { path: string; lines: string[] }[] = []
  for (const line of patch.split("\n")) {
    const written = (INDEX_HEADER.exec(line) ?? FILE_HEADER.exec(line))?.[1]
    if (written) sections.push({ path: normalizePatchPath(written), lines: [] })
    // The header line stays in its own section. Lines before the first header, such as "*** Begin
    // Patch", have no section and are dropped.
    sections.at(-1)?.lines.push(line)
  }
  return sections.filter(({ path }) => path).map(({ path, lines }) => ({ path, text: lines.join("\n").trim() }))
}

function readBody(output: string): string {
  const lines = output.split(/\r?\n/)
  const start = lines.indexOf("<content>")
  const end = lines.lastIndexOf("</content>")
  // Without both marks the whole output is taken. Searching for the last closing mark keeps a file
  // that contains such a line whole. The number prefix loses at most one space after its bar, so "
  // 8|   b" becomes "  b" with its indent.
  return (start >= 0 && end > start ? lines.slice(start + 1, end) : lines)
    .map((line) => line.replace(/^[ \t]*\d+[ \t]*\| ?/, ""))
    .join("\n")
    .trim()
}

function cutToLines(text: string, limit: number): string {
  const lines = text.split("\n")
  // The note is an extra line: 81 lines with a limit of 80 give 80 lines and a note that 1 is left
  // out.
  return lines.length <= limit ? text : [...lines.slice(0, limit), `… ещё ${lines.length - limit} строк`].join("\n")
}
