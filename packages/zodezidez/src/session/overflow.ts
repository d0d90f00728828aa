// How much of a model's context a conversation may fill before it is compacted, and whether that would help.
import type * as Config from "@zodezidez/core/v1/config/config"
import { byCreation } from "@zodezidez/schema/order"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type * as Provider from "../provider/provider.ts"
import * as ProviderTransform from "../provider/transform.ts"
import { isPrompt, isSummary } from "./message/history.ts"

/** Kept free for the next step where the configuration doesn't say how much. */
export const COMPACTION_BUFFER = 20_000

interface Limits {
  readonly cfg: Pick<Config.Info, "compaction">
  readonly model: Provider.Model
  /** The most output tokens of a step; the usual cap unless given. */
  readonly outputTokenMax?: number | undefined
}

const half = (tokens: number) => Math.ceil(tokens / 2)

/**
 * The output tokens that a step asks for. Some models could fill their whole context with output; strict servers refuse
 * a request that leaves no room for its prompt.
 */
export const outputTokens = (model: Provider.Model, cap?: number) => {
  const most = ProviderTransform.maxOutputTokens(model, cap)
  const { context } = model.limit
  return context > 0 ? Math.min(most, half(context)) : most
}

/** The tokens that a prompt may have. */
export const usable = ({ cfg, model, outputTokenMax }: Limits): number => {
  const { context, input } = model.limit
  if (context === 0) return 0
  const output = outputTokens(model, outputTokenMax)
  if (!input) return Math.max(0, context - output)
  return Math.max(0, input - (cfg.compaction?.reserved ?? Math.min(COMPACTION_BUFFER, output, half(input))))
}

/** What the instructions and the tools of every request take, near enough. */
const INSTRUCTION_TOKENS = 8000

/** The tokens that are left for a conversation at its beginning. Without end where the model's limits are unknown. */
export const spare = (limits: Limits): number => {
  const prompt = usable(limits)
  return prompt > 0 ? Math.max(prompt - INSTRUCTION_TOKENS, Math.floor(prompt / 4)) : Number.POSITIVE_INFINITY
}

/** Whether a step has filled the context as far as it may. Without automatic compaction nothing does. */
export const isOverflow = ({ tokens, ...limits }: Limits & { readonly tokens: SessionV1.Tokens }): boolean => {
  if (limits.cfg.compaction?.auto === false || limits.model.limit.context === 0) return false
  const { total, input, output, cache } = tokens
  return (total || input + output + cache.read + cache.write) >= usable(limits)
}

type History = ReadonlyArray<SessionV1.WithParts>

/** The step that showed how much an automatic compaction has left; "none" when there was no such compaction. */
const firstStepAfterCompaction = (history: History): SessionV1.Assistant | "none" | "pending" => {
  const answers = history.flatMap(({ info }) => (info.role === "assistant" && info.finish ? [info] : []))
  const summary = answers.findLast(isSummary)
  const request = summary && history.find(({ info }) => info.id === summary.parentID)
  if (!summary || !request?.parts.some((part) => part.type === "compaction" && part.auto)) return "none"
  const later = answers.filter((answer) => !answer.summary && byCreation(answer, summary) > 0)
  return later.sort(byCreation)[0] ?? "pending"
}

/**
 * Right after an automatic compaction the context was as full as before, so the next one would be paid for nothing. The
 * conversation goes on without until the provider itself refuses it. Takes the history since the latest compaction.
 */
export const isCompactionFutile = (history: History, limits: Limits): boolean => {
  const step = firstStepAfterCompaction(history)
  return typeof step === "object" && isOverflow({ ...limits, tokens: step.tokens })
}

/** No step has succeeded since the automatic compaction that was made for the newest prompt. */
export const isJustCompacted = (history: History): boolean => {
  if (firstStepAfterCompaction(history) !== "pending") return false
  const summary = history.findLast(({ info }) => isSummary(info))
  // The first of them is the prompt itself, or the server's own word to go on.
  return history.filter((message) => isPrompt(message) && byCreation(message.info, summary!.info) > 0).length < 2
}
