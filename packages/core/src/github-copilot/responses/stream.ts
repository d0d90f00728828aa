// Reads the events of one streamed Responses answer. Copilot may give one item another id in every event, so deltas are
// attributed by what is open here, and an item keeps the id under which it was added.
import { type Emit, FAILED, type Reader, UNFINISHED } from "../part-stream.ts"
import { toUsage } from "../usage.ts"
import { finishReason, itemTag, type Reading, responseMetadata, resultMetadata, source, tokens } from "./answer.ts"
import { ReasoningStream } from "./reasoning-stream.ts"
import { ToolStream } from "./tool-stream.ts"
import { type Answer, type Event, type Item, itemSchema, type Logprobs } from "./wire.ts"

/**
 * Takes the events in order through `read`, sends their parts to `emit` at once, and keeps only
 * what later events or the finish need. `end` has to come last, since it closes an open text and
 * reports what was gathered. Reasoning and tool items have readers of their own, which emit to the
 * same place.
 */
export class ResponsesStream implements Reader<Event> {
  readonly #emit: Emit
  readonly #reading: Reading
  readonly #reasoning: ReasoningStream
  readonly #tools: ToolStream
  readonly #logprobs: Array<Logprobs> = []
  /**
   * Stays like this when the stream stops before an event that settles the outcome.
   */
  #finishReason = UNFINISHED
  #responseId: string | null = null
  /**
   * The one text that is open; `undefined` means that the next delta has to open one.
   */
  #textId: string | undefined
  /**
   * Must be known before the closing event arrives, because `finishReason` reads it there.
   */
  #hasFunctionCall = false
  /** The response as its last event told it. */
  #outcome: Partial<Answer> = {}

  constructor(emit: Emit, reading: Reading) {
    this.#emit = emit
    this.#reading = reading
    this.#reasoning = new ReasoningStream(emit)
    this.#tools = new ToolStream(emit, reading.webSearchToolName)
  }

  /**
   * Doesn't stop the reading: later events are still taken, and a completed response replaces the
   * finish reason.
   */
  fail(error: unknown) {
    this.#finishReason = FAILED
    this.#emit({ type: "error", error })
  }

  /**
   * Events that lack their item or response are tolerated: the item events then do nothing, and
   * the others fall back to an empty response.
   */
  read(event: Event) {
    switch (event.type) {
      case "response.output_text.delta":
        return this.#write(event)
      case "response.created":
        this.#responseId = event.response?.id ?? null
        return this.#emit({ type: "response-metadata", ...responseMetadata(event.response ?? {}) })
      case "response.output_item.added":
        return event.item && this.#added(event.item, event.output_index)
      case "response.output_item.done":
        // An item of the usual shape loses the fields that nobody reads; any other is taken by its type.
        return event.item && this.#done(itemSchema.safeParse(event.item).data ?? event.item, event.output_index)
      case "response.reasoning_summary_part.added":
        return this.#reasoning.summaryAdded(event.summary_index)
      case "response.reasoning_summary_text.delta":
        return this.#reasoning.delta(event.summary_index, event.delta ?? "")
      case "response.output_text.annotation.added": {
        // Some annotations give no source, and those emit nothing.
        const cited = source(event.annotation, this.#reading)
        return cited && this.#emit(cited)
      }
      case "response.completed":
      case "response.incomplete":
        this.#outcome = event.response ?? {}
        this.#finishReason = finishReason(this.#outcome, this.#hasFunctionCall)
        return
      case "response.failed":
        this.#outcome = event.response ?? {}
        // In the form of an error event, from whose code the session tells whether to try again.
        return this.fail({ type: "error", error: this.#outcome.error ?? { message: "The response failed." } })
      case "error":
        // Hands on the event itself as the error and, unlike `fail`, leaves the finish reason
        // alone.
        return this.#emit({ type: "error", error: event })
      default:
        // The tool reader takes the events it knows and ignores the rest, so a new kind of event
        // does no harm.
        return this.#tools.read(event)
    }
  }

  /**
   * The text has to end before `finish`, which is the last part sent from here.
   */
  end() {
    this.#endText()
    const counted = tokens(this.#outcome.usage)
    const { input, output } = counted
    // A count that is missing isn't taken for 0: with an input of 100 and no output the total
    // stays `undefined`, while 100 and 20 give 120.
    const total = input === undefined || output === undefined ? undefined : input + output
    this.#emit({
      type: "finish",
      finishReason: this.#finishReason,
      usage: toUsage(counted, { input_tokens: input, output_tokens: output, total_tokens: total }),
      providerMetadata: resultMetadata(this.#responseId, this.#logprobs, this.#outcome.service_tier),
    })
  }

  #added(item: Item, index: number) {
    if (item.type === "message") this.#beginText(item.id)
    else if (item.type === "reasoning") this.#reasoning.added(item, index)
    else this.#tools.added(item, index)
  }

  #done(item: Item, index: number) {
    // Only a function call sets this. Hosted tools don't, nor does a local shell call, although
    // the caller runs that one.
    if (item.type === "function_call") this.#hasFunctionCall = true
    // The id of the finished message isn't compared with the open text, because it may differ from
    // the one it was added under.
    if (item.type === "message") this.#endText()
    else if (item.type === "reasoning") this.#reasoning.done(item, index)
    else this.#tools.done(item, index)
  }

  /**
   * Returns the id so that `#write` can open a text in the middle of building its delta.
   */
  #beginText(id: string) {
    this.#textId = id
    this.#emit({ type: "text-start", id, ...itemTag(id) })
    return id
  }

  #write({ item_id, delta, logprobs }: Extract<Event, { type: "response.output_text.delta" }>) {
    // The id is worked out before `#emit` runs, so a text opened here sends its `text-start` ahead
    // of the delta. The event's own id counts only when nothing is open.
    this.#emit({ type: "text-delta", id: this.#textId ?? this.#beginText(item_id), delta: delta ?? "" })
    if (logprobs && this.#reading.collectsLogprobs) this.#logprobs.push(logprobs)
  }

  /**
   * Clearing the id makes a second call do nothing, so `end` can call this whether or not the
   * message was already done.
   */
  #endText() {
    if (this.#textId !== undefined) this.#emit({ type: "text-end", id: this.#textId })
    this.#textId = undefined
  }
}
