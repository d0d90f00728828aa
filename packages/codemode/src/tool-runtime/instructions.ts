// The text that tells a model how to write scripts and what it may call, with as many signatures as a budget allows.
import type { DescribedTool, SearchEntry } from "./catalog.ts"
import { searchSignature } from "./search.ts"

const MAX_SUMMARY_LENGTH = 120

/**
 * Rounded to the nearest whole: a text of 10 characters counts as 3.
 */
export const estimateTokens = (text: string) => Math.round(text.length / 4)

/**
 * One line per tool, from the first line of its description. An empty description leaves out the
 * comment marks too.
 */
export const catalogLine = ({ description, signature }: DescribedTool) => {
  const first = description.split("\n", 1)[0]!.trim()
  const isLong = first.length > MAX_SUMMARY_LENGTH
  // The cut can fall inside a surrogate pair, and `toWellFormed` replaces the half that is left. A
  // line of exactly 120 characters stays whole.
  const summary = isLong ? `${first.slice(0, MAX_SUMMARY_LENGTH - 1).toWellFormed()}...` : first
  return `  - ${signature}${summary && ` // ${summary}`}`
}

/** The namespaces take turns, each with its cheapest line, so that none crowds out the others. */
const select = (namespaces: ReadonlyArray<ReadonlyArray<DescribedTool>>, budget: number) => {
  const picked = new Set<DescribedTool>()
  let used = 0
  // New arrays, which may be emptied below without touching the caller's lists. Equal costs are
  // ordered by path, so that the choice does not depend on the order of the tree.
  let queues = namespaces.map((tools) =>
    tools
      .map((tool) => ({ tool, cost: estimateTokens(catalogLine(tool)) }))
      .sort((a, b) => a.cost - b.cost || a.tool.path.localeCompare(b.tool.path)),
  )
  // Each round offers every remaining namespace one line. With a budget of 50 and costs of 10 and
  // 30 against 20 and 25, the first round takes 10 and 20. In the second, 30 + 30 and 30 + 25 both
  // exceed 50, so two lines are picked.
  while (queues.length > 0) {
    queues = queues.filter((queue) => {
      const head = queue.shift()
      // A namespace leaves for good when it is empty or its next line does not fit. Its other
      // lines cost at least as much, and `used` never falls. A line that meets the budget exactly
      // is still taken.
      if (!head || used + head.cost > budget) return false
      used += head.cost
      picked.add(head.tool)
      return true
    })
  }
  return picked
}

/**
 * The label gives the count alone when all are shown, otherwise "3 tools, 1 shown" or "3 tools,
 * none shown". The lines keep the order of the index, not that of their cost.
 */
const namespaceLines = (name: string, tools: ReadonlyArray<DescribedTool>, picked: ReadonlySet<DescribedTool>) => {
  const shown = tools.filter((tool) => picked.has(tool))
  const count = `${tools.length} ${tools.length === 1 ? "tool" : "tools"}`
  const label = shown.length === tools.length ? count : `${count}, ${shown.length || "none"} shown`
  return [`- ${name} (${label})`, ...shown.map(catalogLine)]
}

/**
 * The empty strings become blank lines around the heading once the lines are joined.
 */
const section = (title: string, lines: ReadonlyArray<string>) => ["", `## ${title}`, "", ...lines]

const opening = "This is a restricted JavaScript language for calling tools, not a general-purpose runtime."

const language = section("Language", [
  "Use common JavaScript data operations, functions, control flow, selected standard-library methods, and awaited tool calls. Built-ins include Date, RegExp, Map, Set, URL, URLSearchParams, and URI encoding helpers.",
  "Modules/imports, classes, generators, timers, fetch, eval, prototype access, unlisted methods, and promise chaining are unavailable. Use Code Mode tools for external operations. Use await with try/catch.",
  "Dates and URLs serialize to strings at data boundaries; Map/Set/RegExp/URLSearchParams serialize to `{}`.",
])

/**
 * For a list that shows every tool, so it does not mention searching.
 */
const completeWorkflow = [
  "1. Pick a tool from the list under `## Available tools` - each line is the exact call signature; use it as-is rather than guessing segments.",
  "2. Call it using the exact signature shown: `const result = await tools.<namespace>.<tool>(input)`; bracket notation and quotes are part of the path.",
  "3. Return only the fields you need from structured results; narrow unknown results before reading fields, and avoid returning large raw payloads.",
]

/**
 * For a list with tools left out: the search comes first, and the call follows in a later
 * execution.
 */
const partialWorkflow = [
  '1. If needed, discover tools: `return await tools.$codemode.search({ query: "<intent + key nouns>" })`.',
  "2. In the next execution, copy a returned path exactly, call it, and return only the needed fields.",
]

const rules = [
  "- Filter, aggregate, and transform collections in code - never return them raw or call a tool per item across messages.",
  "- A result typed `Promise<unknown>` may be structured data or text. Before reading fields, check that it is a non-null object and not an array; otherwise handle the returned text or primitive directly.",
  '- Run independent calls in parallel: `await Promise.all(items.map((item) => tools.<namespace>.<tool>(item)))`, or use `tools.<namespace>["tool-name"](item)` when the listed signature uses bracket notation.',
  "- `Object.keys(tools)` lists namespaces; `Object.keys(tools.<namespace>)` lists its tools; `for...in` works on both.",
]

const searchRules = [
  '- Browse one namespace: `await tools.$codemode.search({ query: "", namespace: "<name>" })`.',
  "- If search returns `next`, repeat the same search with `offset: next.offset`.",
]

/**
 * The flag changes the wording in step with the list below it: a complete list must not send the
 * model searching, and a partial one must not suggest that the rest does not exist.
 */
const guidance = (isPartial: boolean) => [
  `${opening} Inside the confined interpreter, \`tools\` contains the Code Mode tools listed ${isPartial ? "or searchable " : ""}below and internal runtime tools; surrounding agent tools are not available.`,
  "Do not infer or normalize tool names; use only exact signatures shown below or returned by search.",
  ...section("Workflow", isPartial ? partialWorkflow : completeWorkflow),
  ...section("Rules", [
    `- Only Code Mode tools listed here ${isPartial ? "or returned by `tools.$codemode.search` " : ""}and internal runtime tools are available; surrounding agent tools are not implicitly exposed.`,
    ...rules,
    ...(isPartial ? searchRules : []),
  ]),
]

export const instructions = (index: ReadonlyArray<SearchEntry>, budget: number) => {
  // Also the case when the host has only bare functions, since those are not in the index.
  if (index.length === 0) {
    return [opening, ...language, ...section("Available tools", ["No tools are currently available."])].join("\n")
  }
  // Grouped by first segment and then sorted by name, which fixes both the order of the listing
  // and the order in which the namespaces take turns.
  const namespaces = [...Map.groupBy(index, ({ namespace }) => namespace)]
    .map(([name, entries]) => ({ name, tools: entries.map(({ description }) => description) }))
    .sort((a, b) => a.name.localeCompare(b.name))
  // The budget covers the tool lines alone. The guidance, the headings and the namespace lines
  // come on top of it.
  const picked = select(
    namespaces.map(({ tools }) => tools),
    budget,
  )
  // Decides the workflow, the rules, the heading and the closing lines together, so that they
  // cannot contradict each other.
  const isPartial = picked.size < index.length
  const extent = isPartial
    ? `PARTIAL - ${picked.size} of ${index.length} shown; find the rest with tools.$codemode.search`
    : "COMPLETE list - every tool is shown below with its full call signature"
  const listing = namespaces.flatMap(({ name, tools }) => namespaceLines(name, tools, picked))
  return [
    ...guidance(isPartial),
    ...language,
    ...section(`Available tools (${extent})`, listing),
    ...(isPartial ? ["", "Search returns complete callable signatures:", `- ${searchSignature}`] : []),
  ].join("\n")
}
