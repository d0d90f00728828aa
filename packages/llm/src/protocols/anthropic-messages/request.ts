// Lowers a request into the body of a Messages call. Cache marks are granted in the order in which the API reads the
// prompt: tools, system, conversation.
import { Effect, Predicate } from "effect"
import type { ContentPart, MediaPart, Message, TextPart, ToolResultPart } from "../../schema/messages.ts"
import type { CacheHint } from "../../schema/options.ts"
import type { LLMRequest } from "../../schema/request.ts"
import { plainName } from "../../utils/plain-name.ts"
import * as Shared from "../shared.ts"
import { type Breakpoints, newBreakpoints, takeBreakpoint, warnOfDropped } from "../utils/cache.ts"
import { IMAGE_MIMES, toolContentParts, validateMedia } from "../utils/media.ts"
import * as ToolSchema from "../utils/tool-schema.ts"
import {
  type AnthropicMessagesBody,
  type AssistantBlock,
  SERVER_TOOL_RESULT_NAMES,
  type UserBlock,
  type WireMessage,
} from "./body.ts"

const LABEL = "Anthropic Messages"
/**
 * The API takes at most four marks in one request; hints past that go without one.
 */
const ANTHROPIC_BREAKPOINT_CAP = 4
const DEFAULT_MAX_TOKENS = 4096

/**
 * Takes from the shared budget, so the order of calls decides who gets a mark. Without a hint, or
 * with the budget spent, the result is `undefined`, and spreading that adds no field.
 */
const mark = (budget: Breakpoints, hint: CacheHint | undefined) => {
  const granted = takeBreakpoint(budget, hint)
  return granted && { cache_control: { type: "ephemeral" as const, ...granted } }
}

const lowerText = (budget: Breakpoints, { text, cache }: TextPart) => ({
  type: "text" as const,
  text,
  ...mark(budget, cache),
})

/**
 * A picture's own hint is ignored and costs no breakpoint.
 */
const lowerContent = (budget: Breakpoints, part: TextPart | MediaPart) => {
  if (part.type === "text") return lowerText(budget, part)
  const { mime, base64 } = validateMedia(LABEL, part, IMAGE_MIMES)
  return { type: "image", source: { type: "base64", media_type: mime, data: base64 } } as const
}

/**
 * `content` is built before the last line runs, so hints on the texts inside take their marks
 * ahead of the result's own.
 */
const lowerToolResult = (budget: Breakpoints, part: ToolResultPart): UserBlock => ({
  type: "tool_result",
  tool_use_id: plainName(part.id),
  content:
    part.result.type === "content"
      ? toolContentParts(part.result.value).map((item) => lowerContent(budget, item))
      : Shared.toolResultText(part),
  ...(part.result.type === "error" && { is_error: true }),
  ...mark(budget, part.cache),
})

/**
 * The block's type is rebuilt from the tool's name, "web_search" to "web_search_tool_result", and
 * a name that leads to no key of the map is refused.
 */
const lowerServerToolResult = ({ id, name, result }: ToolResultPart): AssistantBlock => {
  const type = `${name}_tool_result`
  if (SERVER_TOOL_RESULT_NAMES.has(type)) return { type, tool_use_id: id, content: result.value }
  throw Shared.invalidRequest(`${LABEL} does not know how to round-trip server tool result for ${name}`)
}

/** The API refuses a text of blanks alone, such as the line ends that a model writes before a call. */
const hasContent = (part: ContentPart) => part.type !== "text" || part.text.trim() !== ""

/**
 * Blank texts go before last thoughts are looked for: in [reasoning, " "] the reasoning is last
 * only once the blank is gone. The outcome can be empty, and `lowerMessages` then sends no
 * message.
 */
const lowerAssistantContent = (budget: Breakpoints, message: Message) =>
  Shared.withoutLastThoughts(message.content.filter(hasContent)).flatMap((part): AssistantBlock | [] => {
    if (part.type === "text") return lowerText(budget, part)
    if (part.type === "reasoning") {
      // The API refuses thinking without its signature, and an interrupted turn leaves such a part for good.
      const signature: unknown = part.encrypted ?? part.providerMetadata?.anthropic?.signature
      return typeof signature === "string" && signature ? { type: "thinking", thinking: part.text, signature } : []
    }
    if (part.type === "tool-call") {
      const { id, name, input } = part
      return { type: part.providerExecuted ? "server_tool_use" : "tool_use", id: plainName(id), name, input }
    }
    if (part.type === "tool-result" && part.providerExecuted) return lowerServerToolResult(part)
    // Reached by a picture and by the result of a local tool, which belongs in a message with the
    // tool role.
    throw Shared.unsupportedContent(LABEL, "assistant", ["text", "reasoning", "tool-call"])
  })

/** One model takes system messages inside the conversation, and only where it is its turn to speak. */
const takesNativeUpdate = ({ model, messages }: LLMRequest, index: number) => {
  // At the ends of the list these are `undefined`: nothing before rules a native update out,
  // nothing after allows it.
  const [before, after] = [messages[index - 1], messages[index + 1]]
  if (model.id !== "claude-opus-4-8" || !before || (after && after.role !== "assistant")) return false
  if (before.role !== "assistant") return before.role !== "system"
  // After an assistant message it is the model's turn again only if that message ended in a call
  // that the server ran.
  const last = before.content.at(-1)
  return last?.type === "tool-call" && last.providerExecuted === true
}

const lowerMessages = (budget: Breakpoints, request: LLMRequest) => {
  const lowered: Array<WireMessage> = []
  // Ids of local calls still waiting for a result, in the renamed form that the blocks carry, so
  // the delete below has to rename too.
  const openCalls = new Set<string>()

  const addSystemUpdate = (message: Message, index: number) => {
    if (openCalls.size > 0) {
      throw Shared.invalidRequest(`${LABEL} system updates cannot split a local tool call from its tool result`)
    }
    if (takesNativeUpdate(request, index)) {
      const content = Shared.systemUpdateText(LABEL, message).map((part) => lowerText(budget, part))
      return void lowered.push({ role: "system", content })
    }
    const block = lowerText(budget, Shared.wrappedSystemUpdate(LABEL, message))
    // Joins the user message before it, so a result followed by an update makes one user message
    // with two blocks. The message is replaced and not changed in place, as its content is
    // read-only.
    const last = lowered.at(-1)
    if (last?.role === "user") lowered[lowered.length - 1] = { role: "user", content: [...last.content, block] }
    else lowered.push({ role: "user", content: [block] })
  }

  for (const [index, message] of request.messages.entries()) {
    switch (message.role) {
      case "system":
        addSystemUpdate(message, index)
        break
      case "user": {
        // The API refuses an empty text, which a prompt of pictures alone leaves for good.
        const parts = Shared.supportedContent(LABEL, message, ["text", "media"]).filter(
          (part) => part.type !== "text" || part.text !== "",
        )
        if (parts.length > 0) lowered.push({ role: "user", content: parts.map((part) => lowerContent(budget, part)) })
        break
      }
      case "assistant": {
        const content = lowerAssistantContent(budget, message)
        // Server calls aren't counted, because no tool message brings their result and the set
        // would never empty.
        for (const block of content) if (block.type === "tool_use" && "id" in block) openCalls.add(block.id)
        if (content.length > 0) lowered.push({ role: "assistant", content })
        break
      }
      case "tool": {
        const parts = Shared.supportedContent(LABEL, message, ["tool-result"])
        for (const part of parts) openCalls.delete(plainName(part.id))
        lowered.push({ role: "user", content: parts.map((part) => lowerToolResult(budget, part)) })
      }
    }
  }
  return lowered
}

const lowerThinking = (request: LLMRequest): AnthropicMessagesBody["thinking"] => {
  const thinking = request.providerOptions?.anthropic?.thinking
  if (thinking?.type !== "enabled") return undefined
  // Either spelling will do, and the first that holds a number wins: { budgetTokens: "9",
  // budget_tokens: 9 } gives 9.
  const budget = [thinking.budgetTokens, thinking.budget_tokens].find(Predicate.isNumber)
  if (budget === undefined) throw Shared.invalidRequest("Anthropic thinking provider option requires budgetTokens")
  return { type: "enabled", budget_tokens: budget }
}

/**
 * Evaluation order matters here: tools are lowered first, then system, then messages, as each
 * takes marks from the one budget. Moving `tools` below the others, or `messages` above `system`,
 * would change which hints win.
 */
const lowerRequest = (budget: Breakpoints, request: LLMRequest): AnthropicMessagesBody => {
  const { model, generation } = request
  const toolChoice = Shared.matchToolChoice<AnthropicMessagesBody["tool_choice"]>(LABEL, request.toolChoice, {
    auto: { type: "auto" },
    none: undefined,
    required: { type: "any" },
    tool: (name) => ({ type: "tool", name }),
  })
  const tools = (request.toolChoice?.type === "none" ? [] : request.tools).map((tool) => ({
    name: tool.name,
    description: tool.description,
    input_schema: ToolSchema.inputSchema(tool, model),
    ...mark(budget, tool.cache),
  }))
  // The model's limit comes before the route's, and the constant is the last resort because the
  // body must have a number. The request's own `maxTokens` beats them all below.
  const outputLimit = model.defaults?.limits?.output ?? model.route.defaults.limits?.output ?? DEFAULT_MAX_TOKENS
  return Shared.defined({
    model: model.id,
    system: Shared.nonEmpty(request.system)?.map((part) => lowerText(budget, part)),
    messages: lowerMessages(budget, request),
    tools: Shared.nonEmpty(tools),
    tool_choice: toolChoice,
    stream: true,
    max_tokens: generation?.maxTokens ?? outputLimit,
    temperature: generation?.temperature,
    top_p: generation?.topP,
    top_k: generation?.topK,
    stop_sequences: generation?.stop,
    thinking: lowerThinking(request),
  })
}

/**
 * Each request gets a new budget. The warning comes after the lowering, since only then is it
 * known which hints found no mark.
 */
export const fromRequest = Effect.fn("AnthropicMessages.fromRequest")(function* (request: LLMRequest) {
  const budget = newBreakpoints(ANTHROPIC_BREAKPOINT_CAP)
  const body = yield* Shared.attempt(() => lowerRequest(budget, request))
  yield* warnOfDropped(LABEL, budget)
  return body
})
