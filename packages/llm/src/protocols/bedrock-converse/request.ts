// Lowers a request into the body of a Converse call. A cache point is a block of its own after the item that it marks;
// points are granted in the order in which the API reads the prompt: tools, system, conversation.
import { Effect } from "effect"
import type { ContentPart, Message, TextPart, ToolResultPart } from "../../schema/messages.ts"
import type { CacheHint } from "../../schema/options.ts"
import type { LLMRequest } from "../../schema/request.ts"
import * as Shared from "../shared.ts"
import { type Breakpoints, newBreakpoints, takeBreakpoint, warnOfDropped } from "../utils/cache.ts"
import { toolContentParts } from "../utils/media.ts"
import * as ToolSchema from "../utils/tool-schema.ts"
import type { BedrockConverseBody, Block, ToolChoice } from "./body.ts"
import { LABEL, lowerMedia } from "./media.ts"

/**
 * Shared by the tools, the system prompt and the conversation of one request.
 */
const BEDROCK_BREAKPOINT_CAP = 4

/**
 * Returns a list of one or two items, which callers flatten into their own. The grant is spread
 * into the point, so the fields it carries, such as a lifetime, are sent along.
 */
const marked = <Item>(budget: Breakpoints, item: Item, hint: CacheHint | undefined) => {
  const granted = takeBreakpoint(budget, hint)
  return granted ? [item, { cachePoint: { type: "default" as const, ...granted } }] : [item]
}

const lowerText = (budget: Breakpoints, { text, cache }: TextPart) => marked(budget, { text }, cache)

/**
 * JSON stays structured, mixed content goes item by item, and other results, errors among them,
 * become one text.
 */
const lowerToolResultContent = (part: ToolResultPart) => {
  if (part.result.type === "json") return [{ json: part.result.value }]
  if (part.result.type !== "content") return [{ text: Shared.toolResultText(part) }]
  return toolContentParts(part.result.value).map((item) => {
    const block = item.type === "text" ? { text: item.text } : lowerMedia(item)
    // Documents are valid in a message but not inside a tool result, whose schema has no member
    // for them.
    if ("document" in block) throw Shared.invalidRequest(`${LABEL} only supports image media in tool results`)
    return block
  })
}

/**
 * Only texts and tool results can be followed by a cache point. The other kinds return a single
 * block and leave the budget alone.
 */
const lowerPart = (budget: Breakpoints, part: ContentPart): Array<Block> => {
  switch (part.type) {
    case "text":
      return lowerText(budget, part)
    case "media":
      return [lowerMedia(part)]
    case "reasoning": {
      // The signature that came with the reasoning has to go back with it. The stream stores it
      // under `providerMetadata.bedrock`, and `encrypted` wins when both are set. A value that is
      // not a string is left out.
      const signature: unknown = part.encrypted ?? part.providerMetadata?.bedrock?.signature
      return [
        {
          reasoningContent: { reasoningText: { text: part.text, ...(typeof signature === "string" && { signature }) } },
        },
      ]
    }
    case "tool-call":
      return [{ toolUse: { toolUseId: part.id, name: part.name, input: part.input } }]
    case "tool-result": {
      const status = part.result.type === "error" ? "error" : "success"
      const block: Block = { toolResult: { toolUseId: part.id, content: lowerToolResultContent(part), status } }
      return marked(budget, block, part.cache)
    }
  }
}

/**
 * The kinds of part that each role may hold, passed to `supportedContent` as the limit.
 */
const PARTS = { user: ["text", "media"], assistant: ["text", "reasoning", "tool-call"], tool: ["tool-result"] } as const

/**
 * A system message within the conversation has no role of its own in this API, so it is wrapped as
 * text and sent on the user's side.
 */
const partsOf = (message: Message): ReadonlyArray<ContentPart> =>
  message.role === "system"
    ? [Shared.wrappedSystemUpdate(LABEL, message)]
    : Shared.supportedContent<ContentPart["type"]>(LABEL, message, PARTS[message.role])

const lowerMessages = (budget: Breakpoints, request: LLMRequest) => {
  const lowered: Array<{ role: "user" | "assistant"; content: Array<Block> }> = []
  for (const message of request.messages) {
    const content = partsOf(message).flatMap((part) => lowerPart(budget, part))
    const last = lowered.at(-1)
    // Only an update joins the user turn before it; other messages keep their own turn, so two
    // tool results in a row stay two. The list that grows was made by `flatMap` above, so the
    // caller's messages are not changed.
    if (message.role === "system" && last?.role === "user") last.content.push(...content)
    else lowered.push({ role: message.role === "assistant" ? "assistant" : "user", content })
  }
  return lowered
}

const lowerTools = (budget: Breakpoints, request: LLMRequest) => {
  const toolChoice = Shared.matchToolChoice<ToolChoice | undefined>(LABEL, request.toolChoice, {
    auto: { auto: {} },
    none: undefined,
    required: { any: {} },
    tool: (name) => ({ tool: { name } }),
  })
  // The early return also means that hints on unsent tools take no points from the budget.
  if (request.tools.length === 0 || request.toolChoice?.type === "none") return undefined
  const tools = request.tools.flatMap((tool) => {
    const inputSchema = { json: ToolSchema.inputSchema(tool, request.model) }
    return marked(budget, { toolSpec: { name: tool.name, description: tool.description, inputSchema } }, tool.cache)
  })
  return Shared.defined({ tools, toolChoice })
}

/**
 * The order of the properties matters: they are evaluated from top to bottom and each draws on the
 * same budget. With four marked tools, nothing is left for the system prompt or the messages.
 * Moving `messages` up would change which marks are honoured.
 */
const lowerRequest = (budget: Breakpoints, request: LLMRequest): BedrockConverseBody => {
  const { maxTokens, temperature, topP, topK, stop } = request.generation ?? {}
  // Undefined when none of the three is set. The inference settings are then sent only if there is
  // a stop sequence, so `stop: []` alone adds nothing.
  const sampling = Shared.unlessEmpty({ maxTokens, temperature, topP })
  return Shared.defined({
    modelId: request.model.id,
    toolConfig: lowerTools(budget, request),
    system: Shared.nonEmpty(request.system)?.flatMap((part) => lowerText(budget, part)),
    messages: lowerMessages(budget, request),
    inferenceConfig: sampling || stop?.length ? Shared.defined({ ...sampling, stopSequences: stop }) : undefined,
    additionalModelRequestFields: Shared.unlessEmpty({ top_k: topK }),
  })
}

export const fromRequest = Effect.fn("BedrockConverse.fromRequest")(function* (request: LLMRequest) {
  // Made anew for each request, because lowering uses it up.
  const budget = newBreakpoints(BEDROCK_BREAKPOINT_CAP)
  // The lowering functions throw on input that they refuse, and `attempt` turns that into a
  // failure of the effect.
  const body = yield* Shared.attempt(() => lowerRequest(budget, request))
  // Has to follow the lowering, since only then is it known which hints found no point left.
  yield* warnOfDropped(LABEL, budget)
  return body
})
