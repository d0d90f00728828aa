/** Sums up several tool calls in a sentence, such as "Прочитал 3 файла и выполнил команду". */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { russianPlural } from "../../../kit/text/russian-plural.ts"
import { toolFilePaths } from "./call-files.ts"
import { type ActivityKind, isFileKind } from "./classify.ts"
import { describeToolCall } from "./describe.ts"
import { hasFailed, isUnfinished } from "./parsed-call.ts"
import { distinctPaths } from "./paths.ts"
import { type SummaryState, VOCABULARY } from "./vocabulary.ts"

export interface ActivityGroup {
  kind: ActivityKind
  tools: ToolBlock[]
}

export interface SummaryLine {
  kind: ActivityKind
  text: string
  count: number
  state: SummaryState
  active: boolean
  error: boolean
}

/**
 * The order in which a summary tells things: what is done, what is under way, what failed.
 */
const STATES: SummaryState[] = ["completed", "active", "error"]
/**
 * The trailing space belongs to it: cutting off this length leaves the next phrase without a
 * leading blank.
 */
const SHARED_VERB = "Выполнил "

function stateOf(tool: ToolBlock): SummaryState {
  if (isUnfinished(tool)) return "active"
  return hasFailed(tool) ? "error" : "completed"
}

export function groupByActivityKind(tools: readonly ToolBlock[]): ActivityGroup[] {
  // Groups keep the order in which their kinds first appear, and the calls in a group keep theirs.
  const groups = Map.groupBy(tools, (tool) => describeToolCall(tool).kind)
  return Array.from(groups, ([kind, tools]) => ({ kind, tools }))
}

export function summaryLines(groups: readonly ActivityGroup[]): SummaryLine[] {
  // State is the outer loop, so one kind may give up to three lines, and all its failures come
  // after the finished work of every kind.
  return STATES.flatMap((state) =>
    groups.flatMap(({ kind, tools }) => {
      const inState = tools.filter((tool) => stateOf(tool) === state)
      return inState.length > 0 ? summaryLine(kind, state, inState) : []
    }),
  )
}

export function summaryLine(kind: ActivityKind, state: SummaryState, tools: readonly ToolBlock[]): SummaryLine {
  // Files are counted across all the calls, not per call: reads of "src\A.ts" and "src/a.ts" make
  // one file, and a single patch may make several.
  const files = isFileKind(kind) ? distinctPaths(tools.flatMap(toolFilePaths)).length : 0
  // Calls that name no file are counted themselves, so a line for at least one call never says 0.
  const count = files || tools.length
  const { texts, verbs } = VOCABULARY[kind]
  // The first text is for exactly one, the second holds "{}" for the number and noun. So 21 takes
  // the second text although its noun is singular, "21 файл". A state without texts falls back to
  // the bare verb.
  const text = texts[state]?.[count === 1 ? 0 : 1].replace("{}", countedNoun(kind, count)) ?? verbs[state]
  return { kind, text, count, state, active: state === "active", error: state === "error" }
}

export function countedNoun(kind: ActivityKind, count: number): string {
  return `${count} ${russianPlural(count, ...VOCABULARY[kind].noun)}`
}

export const activeActivityVerb = (kind: ActivityKind) => VOCABULARY[kind].verbs.active
export const completedActivityVerb = (kind: ActivityKind) => VOCABULARY[kind].verbs.completed
export const failedActivityVerb = (kind: ActivityKind) => VOCABULARY[kind].verbs.error

/** The words before the line's counted noun. None where the sentence does not end in one. */
export function summaryLineVerb({ kind, state }: SummaryLine): string | undefined {
  const { texts, beforeCount } = VOCABULARY[kind]
  // Reads the verb off the second text, but only if "{}" ends it after a space; for other shapes
  // beforeCount decides.
  return /^(.+) \{\}$/.exec(texts[state]?.[1] ?? "")?.[1] ?? beforeCount?.[state]
}

export function combinedSummaryText(groups: readonly ActivityGroup[], includeFailures = true): string {
  const texts = summaryLines(groups).flatMap((line) => (includeFailures || !line.error ? line.text : []))
  if (texts.length < 2) return texts[0] ?? ""
  // The verb is dropped only if every phrase has it: "Выполнил 2 команды" and "Выполнил поиск"
  // join as "Выполнил 2 команды и поиск". One phrase with another verb makes all keep their own.
  const sharesVerb = texts.every((text) => text.startsWith(SHARED_VERB))
  const parts = texts.map((text, index) => {
    return index === 0 ? text : text.slice(sharesVerb ? SHARED_VERB.length : 0).toLowerCase()
  })
  // Commas join all but the last phrase; with two phrases there is just the "и".
  return `${parts.slice(0, -1).join(", ")} и ${parts.at(-1)}`
}
