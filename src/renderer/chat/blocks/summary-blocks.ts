/** The records that stand for a run of calls and thoughts. An id comes from the first member, so it outlasts growth. */
import type { ReasoningBlock, ToolBlock, ToolStatus } from "../../../bridge/records/chat.ts"
import { toolFilePaths } from "./activity/call-files.ts"
import { EDITING_WORDS, type FileActionKind, isFileKind, KIND_BY_TOOL, wordsOf } from "./activity/classify.ts"
import { describeToolCall } from "./activity/describe.ts"
import { hasFailed, isUnfinished } from "./activity/parsed-call.ts"
import { distinctPaths, pathKey, shownName } from "./activity/paths.ts"

/**
 * Stands for a run with thoughts but no calls. One thought still running makes the whole block
 * running.
 */
export interface ReasoningSummaryBlock {
  id: string
  type: "reasoning-summary"
  running: boolean
  reasonings: ReasoningBlock[]
}

export interface ActionSummary {
  id: string
  status: ToolStatus
  tools: ToolBlock[]
  reasonings: ReasoningBlock[]
}

export interface FileActionSummaryBlock extends ActionSummary {
  type: "file-action-summary"
  kind: FileActionKind
  /**
   * How many files the card speaks of: two reads of one file count as 1. When no path was found,
   * it is the number of calls.
   */
  count: number
  /**
   * The last path of the latest unfinished call, or the last path of the run once none is
   * unfinished. "файл" stands in when there is no path.
   */
  currentFileName: string
}

export interface CheckActionSummaryBlock extends ActionSummary {
  type: "check-action-summary"
}

export interface ToolActionSummaryBlock extends ActionSummary {
  type: "tool-action-summary"
}

export type SummaryBlock =
  ReasoningSummaryBlock | FileActionSummaryBlock | CheckActionSummaryBlock | ToolActionSummaryBlock

/** A lone call that needs no summary stands for itself; an empty run gives nothing. */
export function summarizeRun(tools: ToolBlock[], reasonings: ReasoningBlock[]): SummaryBlock | ToolBlock | undefined {
  const [first] = tools
  if (!first) return summarizeThoughts(reasonings)
  const kind = fileActionKind(first)
  // One call of another kind, or one without a file path, is enough to send the whole run to the
  // general summary below.
  if (kind && tools.every((tool) => fileActionKind(tool) === kind)) {
    return summarizeFileActions(`file-action-summary:${kind}:${first.id}`, kind, tools, reasonings)
  }
  const isCheck = tools.length === 1 && first.name === "lsp"
  // A lone lsp call still gets a card of its own. Another lone call is handed back as it is,
  // unless thoughts came with it that need a block to hold them.
  if (!isCheck && tools.length === 1 && reasonings.length === 0) return first
  const type = isCheck ? "check-action-summary" : "tool-action-summary"
  // An unfinished call or a running thought outranks a failure, so a run with one failed and one
  // running call is not yet an error.
  const status = unfinishedStatus(tools, reasonings) ?? (tools.some(hasFailed) ? "error" : "completed")
  return { id: `${type}:${first.id}`, type, status, tools, reasonings }
}

function fileActionKind(tool: ToolBlock): FileActionKind | undefined {
  if (!describeToolCall(tool).filePath) return undefined
  const known = KIND_BY_TOOL.get(tool.name)
  // A tool from the table is settled here, even when its kind is no file action. Only unlisted
  // tools are guessed from their words.
  if (known) return isFileKind(known) ? known : undefined
  const words = wordsOf(tool)
  // The search words must be tested first: a call whose words hold both "find" and "open" is no
  // file action.
  if (/grep|search|list|find|glob/.test(words)) return undefined
  if (/read|view|open|cat/.test(words)) return "reading"
  return EDITING_WORDS.test(words) ? "editing" : undefined
}

function summarizeThoughts(reasonings: ReasoningBlock[]): ReasoningSummaryBlock | undefined {
  const [first] = reasonings
  if (!first) return undefined
  const running = reasonings.some((thought) => thought.running)
  return { id: `reasoning-summary:${first.id}`, type: "reasoning-summary", running, reasonings }
}

function summarizeFileActions(
  id: string,
  kind: FileActionKind,
  tools: ToolBlock[],
  reasonings: ReasoningBlock[],
): FileActionSummaryBlock {
  const paths = pathsOf(tools, kind)
  // With nothing unfinished the slice is empty, so its last path is undefined and the last path of
  // the run takes over.
  const currentPath = pathsOf(tools.filter(isUnfinished).slice(-1), kind).at(-1) ?? paths.at(-1)
  return {
    id,
    type: "file-action-summary",
    kind,
    status: unfinishedStatus(tools, reasonings) ?? (leavesFailure(tools, kind) ? "error" : "completed"),
    count: paths.length || tools.length,
    currentFileName: currentPath ? shownName(currentPath) : "файл",
    tools,
    reasonings,
  }
}

function pathsOf(tools: ToolBlock[], kind: FileActionKind): string[] {
  // One edit may touch several files, and each of them counts. Calls of other kinds give one path,
  // or the file name when no path is known.
  if (kind === "editing") return distinctPaths(tools.flatMap(toolFilePaths))
  return distinctPaths(tools.map((tool) => toolFilePaths(tool)[0] ?? describeToolCall(tool).fileName))
}

/** A failure on a file that another call completed counts as made good. */
function leavesFailure(tools: ToolBlock[], kind: FileActionKind): boolean {
  const failed = tools.filter(hasFailed)
  const failedPaths = pathsOf(failed, kind)
  // Failures without a path cannot be matched to a later success, so they stay failures. With no
  // failed calls at all this gives false.
  if (failedPaths.length === 0) return failed.length > 0
  const completed = tools.filter((tool) => tool.status === "completed")
  const done = new Set(pathsOf(completed, kind).map(pathKey))
  // If an edit of a.ts fails and another completes, nothing is left. A failed b.ts beside it that
  // was never completed still makes the run an error.
  return failedPaths.some((path) => !done.has(pathKey(path)))
}

function unfinishedStatus(tools: ToolBlock[], reasonings: ReasoningBlock[]): ToolStatus | undefined {
  // The latest unfinished call lends its own status. Thoughts are asked only when every call has
  // finished.
  return tools.findLast(isUnfinished)?.status ?? (reasonings.some((thought) => thought.running) ? "running" : undefined)
}
