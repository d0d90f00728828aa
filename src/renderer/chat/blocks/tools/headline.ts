/** The header line of each kind of summary card: a verb, and the target that rolls beside it. */
import { describeToolCall } from "../activity/describe.ts"
import { isUnfinished } from "../activity/parsed-call.ts"
import {
  activeActivityVerb,
  combinedSummaryText,
  completedActivityVerb,
  countedNoun,
  failedActivityVerb,
  groupByActivityKind,
  summaryLines,
  summaryLineVerb,
} from "../activity/summary.ts"
import type { CheckActionSummaryBlock, FileActionSummaryBlock, ToolActionSummaryBlock } from "../summary-blocks.ts"

export interface Headline {
  verb: string
  target?: string
  /** What the target is about: it rolls only from one value to another of the same thing. */
  identity?: string
}

export function fileHeadline(block: FileActionSummaryBlock): Headline {
  const { id, kind, count, status } = block
  const settledVerb = status === "error" ? failedActivityVerb : completedActivityVerb
  return {
    verb: isUnfinished(block) ? activeActivityVerb(kind) : settledVerb(kind),
    target: count === 1 ? block.currentFileName : countedNoun(kind, count),
    identity: `${id}:target`,
  }
}

export function actionHeadline({ id, tools }: CheckActionSummaryBlock | ToolActionSummaryBlock): Headline {
  const groups = groupByActivityKind(tools)
  const [line, ...others] = summaryLines(groups)
  // Failures are named only when there is nothing else to say.
  if (!line || others.length > 0) return { verb: combinedSummaryText(groups, false) || combinedSummaryText(groups) }
  const verb = summaryLineVerb(line)
  if (line.count === 1 || !verb) return { verb: line.text }
  return {
    verb,
    target: countedNoun(line.kind, line.count),
    identity: `${id}:${line.kind}:count`,
  }
}

export function leadKind({ tools }: ToolActionSummaryBlock) {
  const lead = tools.find((tool) => tool.status === "completed") ?? tools[0]
  return lead ? describeToolCall(lead).kind : "tool"
}
