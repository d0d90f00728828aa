// Condenses a history that no longer fits its model: the model sums up the older part, and the recent part is kept as text.
import * as LLM from "@zodezidez/llm/llm"
import type * as LLMClient from "@zodezidez/llm/route/client"
import type { Model } from "@zodezidez/llm/schema/model"
import type { LLMRequest } from "@zodezidez/llm/schema/request"
import { Compaction } from "@zodezidez/schema/session-event"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime, Effect, Stream } from "effect"
import * as Config from "../config.ts"
import type * as Event from "../event.ts"
import * as Token from "../util/token.ts"
import { estimate } from "./compaction/estimate.ts"
import { select } from "./compaction/transcript.ts"
import { type Entry, messagesOf } from "./history.ts"
import type { ID } from "./schema.ts"
import { buildPrompt } from "./summary-prompt.ts"

export { serializeToolContent } from "./compaction/transcript.ts"
export { buildPrompt } from "./summary-prompt.ts"

export interface Input {
  readonly sessionID: ID
  readonly entries: ReadonlyArray<Entry>
  readonly model: Model
  /** The request that exceeds the model's window, or may. */
  readonly request: LLMRequest
}

/** Both tell whether a compaction message was written. A summary that fails leaves the history as it is. */
export interface Interface {
  readonly compactIfNeeded: (input: Input) => Effect.Effect<boolean>
  readonly compactAfterOverflow: (input: Input) => Effect.Effect<boolean>
}

interface Dependencies {
  readonly events: Event.Interface
  readonly llm: Pick<LLMClient.Interface, "stream">
  readonly config: ReadonlyArray<Config.Entry>
}

const SUMMARY_TOKENS = 4096

export const settings = (config: ReadonlyArray<Config.Entry>) =>
  Config.all(config, "compaction").reduce(
    (known, { auto = known.auto, buffer = known.buffer, keep }) => ({ auto, buffer, keep: keep?.tokens ?? known.keep }),
    { auto: true, buffer: 20_000, keep: 8000 },
  )

/** One prompt or call can be larger than the whole context. Half of that is filled then: the provider may count more. */
const fit = (text: string, tokens: number) => {
  const starts = Token.starts(text)
  if (starts.length <= tokens) return text
  return Token.withoutMiddle(text, starts, tokens / 2)
}

const limitsOf = ({ model, request }: Input) => {
  const { context = 0, output = 0 } = model.route.defaults.limits ?? {}
  return { context, output: request.generation?.maxTokens ?? output }
}

export const make = ({ events, llm, config }: Dependencies): Interface => {
  const { auto, buffer, keep } = settings(config)

  /** Half a summary would take the place of the whole history, so an answer counts only when it was finished. */
  const summarize = Effect.fnUntraced(function* (request: LLMRequest) {
    const answer = yield* Effect.mapError(Stream.runCollect(llm.stream(request)), ({ message }) => message)
    const error = answer.find((event) => event.type === "provider-error")
    if (error) return yield* Effect.fail(error.message)
    if (!answer.some(({ type }) => type === "step-finish" || type === "finish"))
      return yield* Effect.fail("It broke off")
    const text = answer.map((event) => (event.type === "text-delta" ? event.text : "")).join("")
    return text.trim() === "" ? yield* Effect.fail("It is empty") : text
  })

  const compact = Effect.fnUntraced(function* (input: Input, isRefused: boolean) {
    const { context, output } = limitsOf(input)
    if (context <= 0) return false
    const messages = messagesOf(input.entries)
    const parts = select(messages, keep)
    const previous = messages.find((message) => message.type === "compaction")
    if (!parts) return false
    // Refused although all of it is recent, a history still gets shorter by the results of its tools.
    const older = parts.head || (isRefused && !previous ? parts.recent : "")
    if (!older && !previous) return false
    const history = [previous?.recent, older].filter(Boolean).join("\n\n")
    const promptFor = (text: string) => buildPrompt({ previousSummary: previous?.summary, context: [text] })
    const maxTokens = Math.min(output || SUMMARY_TOKENS, SUMMARY_TOKENS)
    const room = context - maxTokens - Token.starts(promptFor("")).length
    if (room <= 0) return false
    const prompt = promptFor(fit(history, room))

    const { sessionID, model } = input
    const data = { sessionID, messageID: SessionMessage.ID.create(), reason: "auto" } as const
    yield* events.publish(Compaction.Started, { ...data, timestamp: yield* DateTime.now })
    const text = yield* Effect.catch(summarize(LLM.request({ model, prompt, generation: { maxTokens } })), (reason) =>
      Effect.as(Effect.logWarning("the summary of a session failed", { sessionID, reason }), undefined),
    )
    if (text === undefined) return false
    yield* events.publish(Compaction.Ended, { ...data, timestamp: yield* DateTime.now, text, recent: parts.recent })
    return true
  })

  const compactAfterOverflow = Effect.fn("SessionCompaction.compactAfterOverflow")((input: Input) =>
    compact(input, true),
  )

  const compactIfNeeded = Effect.fn("SessionCompaction.compactIfNeeded")(function* (input: Input) {
    const { context, output } = limitsOf(input)
    if (!auto || context <= 0 || estimate(input.request) <= context - Math.max(output, buffer)) return false
    return yield* compact(input, false)
  })

  return { compactIfNeeded, compactAfterOverflow }
}
