// Counts what a model's streamed answer consists of, without keeping any of its text.

const rootFields = [
  "type",
  "delta",
  "reasoning",
  "role",
  "finish_reason",
  "error",
  "usage",
  "message",
  "response",
] as const
/**
 * Any reason outside this list is recorded as "other", so a provider's own wording does not get
 * into the summary.
 */
const knownFinishReasons = ["stop", "length", "tool_calls", "content_filter"]

/** In the order in which they are tried. */
const eventCategories = [
  ["error", /error/],
  ["delta", /delta/],
  ["start", /start|created/],
  ["finish", /finish|complete|done/],
] as const

/**
 * Built anew on each call, because the counting functions below change the object they are given
 * in place.
 */
export const emptySummary = () => ({
  frames: 0,
  dataFrames: 0,
  doneFrames: 0,
  jsonFrames: 0,
  invalidJsonFrames: 0,
  rootEventTypes: { missing: 0, start: 0, delta: 0, finish: 0, error: 0, other: 0 },
  rootFieldPresence: Object.fromEntries(rootFields.map((field) => [field, 0])) as Record<
    (typeof rootFields)[number],
    number
  >,
  contentDeltas: 0,
  contentLength: 0,
  reasoningDeltas: 0,
  reasoningLength: 0,
  otherDeltas: 0,
  otherDeltaLength: 0,
  toolCallDeltas: 0,
  roleDeltas: 0,
  finishReasons: [] as string[],
})

export type Summary = ReturnType<typeof emptySummary>

type Fields = Record<string, unknown>

const isObject = (value: unknown): value is Fields => typeof value === "object" && value !== null

const countReasoning = (text: unknown, summary: Summary) => {
  if (typeof text !== "string") return
  summary.reasoningDeltas++
  summary.reasoningLength += text.length
}

/**
 * The first matching category wins, and the type is lower-cased because the patterns are.
 * "response.created" gives "start" and "response.completed" gives "finish", while a type with both
 * "error" and "delta" in it counts as "error".
 */
const categoryOf = (type: unknown) => {
  if (typeof type !== "string" || type === "") return "missing"
  return eventCategories.find(([, words]) => words.test(type.toLowerCase()))?.[0] ?? "other"
}

const summarizeRootStructure = (record: Fields, summary: Summary) => {
  // Presence is what counts here: a field that is there but null still adds one.
  for (const field of rootFields) if (Object.hasOwn(record, field)) summary.rootFieldPresence[field]++
  summary.rootEventTypes[categoryOf(record.type)]++
}

const summarizeChoice = (choice: unknown, summary: Summary) => {
  if (!isObject(choice)) return
  const { delta, finish_reason: finish } = choice
  if (isObject(delta)) {
    // An empty string still counts as a delta, adding nothing to the length.
    if (typeof delta.content === "string") {
      summary.contentDeltas++
      summary.contentLength += delta.content.length
    }
    countReasoning(delta.reasoning_content, summary)
    countReasoning(delta.reasoning, summary)
    // Adds the number of entries, so one frame with two tool calls counts two.
    if (Array.isArray(delta.tool_calls)) summary.toolCallDeltas += delta.tool_calls.length
    if (typeof delta.role === "string") summary.roleDeltas++
  }
  if (typeof finish !== "string") return
  const reason = knownFinishReasons.includes(finish) ? finish : "other"
  // Each reason is kept once, in the order of first appearance, however many choices repeat it.
  if (!summary.finishReasons.includes(reason)) summary.finishReasons.push(reason)
}

const summarizeProviderSseData = (payload: string, summary: Summary) => {
  summary.dataFrames++
  // The end marker is not JSON. Without this return it would also count as an invalid frame.
  if (payload === "[DONE]") {
    summary.doneFrames++
    return
  }
  let value: unknown
  try {
    value = JSON.parse(payload)
  } catch {
    summary.invalidJsonFrames++
    return
  }
  summary.jsonFrames++
  // A bare number or null is valid JSON and stays counted as such, but has no fields to look at.
  if (!isObject(value)) return
  summarizeRootStructure(value, summary)
  const choices = Array.isArray(value.choices) ? value.choices : []
  for (const choice of choices) summarizeChoice(choice, summary)
  // The root's own delta and reasoning are read only when no choices were found, so one frame is
  // not counted in both forms.
  if (choices.length > 0) return
  if (typeof value.delta === "string") {
    summary.otherDeltas++
    summary.otherDeltaLength += value.delta.length
  }
  countReasoning(value.reasoning, summary)
}

/** Counts the complete frames of a text and answers the incomplete rest. */
export const consumeSseFrames = (text: string, summary: Summary, final: boolean) => {
  const frames = text.split(/\r?\n\r?\n/)
  // The piece after the last blank line may still grow, so the caller has to put it in front of
  // the next text. With `final` it is counted as it stands.
  const rest = final ? "" : (frames.pop() ?? "")
  for (const frame of frames) {
    if (!frame.trim()) continue
    summary.frames++
    const lines = frame.split(/\r?\n/).filter((line) => line.startsWith("data:"))
    // A frame may spread its data over several lines, which together form one payload. A frame
    // without data lines adds to `frames` alone.
    const payload = lines.map((line) => line.slice("data:".length).trimStart()).join("\n")
    if (payload) summarizeProviderSseData(payload, summary)
  }
  return rest
}
