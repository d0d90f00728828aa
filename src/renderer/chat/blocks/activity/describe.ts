/** Describes a tool call once; every card and summary reads this description. */
import type { DiffCounts } from "../../../render/code/diff.ts"
import { revealHidden } from "../../../render/reveal-hidden.ts"
import { mainFilePath } from "./call-files.ts"
import { type ActivityKind, classifyToolCall } from "./classify.ts"
import { diffCounts, lineRange } from "./extent.ts"
import { toolCallDetail, toolCallLabel } from "./labels.ts"
import { firstText, parseCall, perBlock } from "./parsed-call.ts"
import { shownName } from "./paths.ts"

/** A text that does not apply to the call is empty. */
export interface ToolActivityView {
  kind: ActivityKind
  label: string
  /** A short target: a pattern, an address, a task, a file name. */
  detail: string
  fileName: string
  filePath: string
  command: string
  workdir: string
  /** Such as "#12-14". */
  range: string
  diff?: DiffCounts
}

export const describeToolCall = perBlock((tool): ToolActivityView => {
  const call = parseCall(tool)
  const kind = classifyToolCall(tool, call.input)
  const isCommand = kind === "running"
  const filePath = isCommand || kind === "searching" ? "" : mainFilePath(call)
  const fileName = shownName(filePath)
  const diff = kind === "editing" ? diffCounts(call) : undefined
  return {
    kind,
    label: revealHidden(toolCallLabel(call, kind, diff)),
    detail: revealHidden(toolCallDetail(call, kind, fileName)),
    fileName,
    filePath,
    command: isCommand ? revealHidden(firstText(call.input, "command")) : "",
    workdir: isCommand ? revealHidden(firstText(call.input, "workdir", "cwd", "directory")) : "",
    range: lineRange(call),
    diff,
  }
})
