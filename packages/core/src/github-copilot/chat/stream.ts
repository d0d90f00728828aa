// Reads the chunks of one streamed chat answer. It has one block of text, one of reasoning, any number of tool calls
// and at most one opaque reasoning, which is put on the blocks and calls that follow it.
import { InvalidResponseDataError } from "@ai-sdk/provider"
import { type Emit, FAILED, type Reader, UNFINISHED } from "../part-stream.ts"
import { toUsage } from "../usage.ts"
import { getResponseMetadata, mapOpenAICompatibleFinishReason, opaqueTag, predictions, tokens } from "./answer.ts"
import { ToolCalls } from "./tool-calls.ts"
import type { Chunk, Delta, TokenUsage } from "./wire.ts"

/**
 * Fixed ids are enough, since an answer has at most one block of each kind open at a time.
 */
const REASONING = "reasoning-0"
const TEXT = "txt-0"

/**
 * Serves one answer: read takes each chunk in order, and end closes what is still open and sends
 * the finish. Parts go out through the emitter at once, so the order of statements here is the
 * order the consumer sees.
 */
export class ChatStream implements Reader<Chunk> {
  readonly #emit: Emit
  readonly #providerOptionsName: string
  readonly #calls: ToolCalls
  #finishReason = UNFINISHED
  #usage: TokenUsage = {}
  #hasBegun = false
  #isReasoning = false
  #isWriting = false
  #opaque: string | undefined

  constructor(emit: Emit, providerOptionsName: string) {
    this.#emit = emit
    this.#providerOptionsName = providerOptionsName
    this.#calls = new ToolCalls(emit)
  }

  /**
   * An error doesn't stop the reading. Later chunks still count, and a finish reason among them
   * replaces the failed one.
   */
  fail(error: unknown) {
    this.#finishReason = FAILED
    this.#emit({ type: "error", error })
  }

  read(chunk: Chunk) {
    // Returns before the metadata is sent, so an error event that comes first doesn't take the
    // place of the chunk with the id and model.
    if ("error" in chunk) return this.fail(chunk.error.message)
    if (!this.#hasBegun) this.#emit({ type: "response-metadata", ...getResponseMetadata(chunk) })
    this.#hasBegun = true
    if (chunk.usage) this.#usage = updated(this.#usage, chunk.usage)

    // The list may be empty, as in a chunk that brings only usage; then there is nothing more to
    // read.
    const [choice] = chunk.choices
    // Chunks before the last may carry null here, which must not wipe out a reason already known.
    if (typeof choice?.finish_reason === "string") {
      this.#finishReason = mapOpenAICompatibleFinishReason(choice.finish_reason)
    }
    if (choice?.delta) this.#delta(choice.delta)
  }

  /**
   * Open blocks are closed before the finish. The calls come after the text, since cut-off ones
   * are handed on only here.
   */
  end() {
    this.#endReasoning()
    if (this.#isWriting) this.#emit({ type: "text-end", id: TEXT })
    this.#calls.end()
    // Totals that were never told become null, so the raw usage has all three keys.
    const { prompt_tokens = null, completion_tokens = null, total_tokens = null } = this.#usage
    this.#emit({
      type: "finish",
      finishReason: this.#finishReason,
      usage: toUsage(tokens(this.#usage), { prompt_tokens, completion_tokens, total_tokens }),
      providerMetadata: {
        [this.#providerOptionsName]: predictions(this.#usage),
        ...opaqueTag(this.#opaque).providerMetadata,
      },
    })
  }

  #delta(delta: Delta) {
    // Runs before the text and the calls of the same chunk, so that they already carry the value.
    // A second value would leave it unclear which one belongs to the reasoning, so it fails the
    // stream.
    if (delta.reasoning_opaque) {
      if (this.#opaque) {
        const message =
          "Multiple reasoning_opaque values received in a single response. Only one thinking part per response is supported."
        throw new InvalidResponseDataError({ data: delta, message })
      }
      this.#opaque = delta.reasoning_opaque
    }
    // Empty strings are skipped here and below, so they open no block.
    if (delta.reasoning_text) this.#reason(delta.reasoning_text)
    if (delta.content) this.#write(delta.content)
    if (!delta.tool_calls) return
    // Even an empty list of calls ends the reasoning. An open text block is left alone until the
    // end.
    this.#endReasoning()
    for (const call of delta.tool_calls) this.#calls.read(call, this.#opaque)
  }

  #reason(delta: string) {
    if (!this.#isReasoning) this.#emit({ type: "reasoning-start", id: REASONING })
    this.#isReasoning = true
    this.#emit({ type: "reasoning-delta", id: REASONING, delta })
  }

  /**
   * Does nothing when no reasoning is open, so callers needn't check. The tag goes on the end part
   * because the opaque value may arrive after the reasoning has started.
   */
  #endReasoning() {
    if (this.#isReasoning) this.#emit({ type: "reasoning-end", id: REASONING, ...opaqueTag(this.#opaque) })
    this.#isReasoning = false
  }

  #write(delta: string) {
    if (!this.#isWriting) {
      // Only the first text ends the reasoning; one that starts while text is open lasts until a
      // tool call or the end.
      this.#endReasoning()
      this.#emit({ type: "text-start", id: TEXT, ...opaqueTag(this.#opaque) })
      this.#isWriting = true
    }
    this.#emit({ type: "text-delta", id: TEXT, delta })
  }
}

/** The totals are those of the last chunk that told any usage; a detail stays until a chunk tells it again. */
const updated = (known: TokenUsage, told: TokenUsage): TokenUsage => ({
  ...told,
  prompt_tokens_details: { ...known.prompt_tokens_details, ...present(told.prompt_tokens_details) },
  completion_tokens_details: { ...known.completion_tokens_details, ...present(told.completion_tokens_details) },
})

/**
 * Leaves out null and missing counts, so that spreading can't overwrite a known one: 5 followed by
 * null stays 5.
 */
const present = (details: object | null | undefined) =>
  Object.fromEntries(Object.entries(details ?? {}).filter(([, count]) => typeof count === "number"))
