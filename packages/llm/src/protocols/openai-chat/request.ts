// Lowers a request into the body of a streaming Chat Completions call.
import { Effect, Schema } from "effect"
import type { MediaPart, Message, ToolCallPart } from "../../schema/messages.ts"
import type { LLMRequest } from "../../schema/request.ts"
import * as Shared from "../shared.ts"
import { IMAGE_MIMES, toolContentParts, validateMedia } from "../utils/media.ts"
import * as OpenAIOptions from "../utils/openai-options.ts"
import * as ToolSchema from "../utils/tool-schema.ts"

const LABEL = "OpenAI Chat"

const { Literal, optional, Struct } = Schema
const text = Schema.String
const number = optional(Schema.Number)

const UserContent = Schema.Union([
  Struct({ type: Literal("text"), text }),
  Struct({ type: Literal("image_url"), image_url: Struct({ url: text }) }),
])
type UserContent = typeof UserContent.Type

const ToolCall = Struct({
  id: text,
  type: Literal("function"),
  function: Struct({ name: text, arguments: text }),
  extra_content: optional(Struct({ google: Struct({ thought_signature: text }) })),
})

/**
 * Only an assistant message may have null content, and isBareThought relies on that to find
 * answers without text.
 */
const ChatMessage = Schema.Union([
  Struct({ role: Literal("system"), content: text }),
  Struct({ role: Literal("user"), content: Schema.Union([text, Schema.Array(UserContent)]) }),
  Struct({
    role: Literal("assistant"),
    content: Schema.NullOr(text),
    tool_calls: Shared.optionalArray(ToolCall),
    reasoning_content: optional(text),
  }),
  Struct({ role: Literal("tool"), tool_call_id: text, content: text }),
])
type ChatMessage = typeof ChatMessage.Type

const ToolChoice = Schema.Union([
  Schema.Literals(["auto", "none", "required"]),
  Struct({ type: Literal("function"), function: Struct({ name: text }) }),
])

export const OpenAIChatBody = Struct({
  model: text,
  messages: Schema.Array(ChatMessage),
  tools: Shared.optionalArray(
    Struct({
      type: Literal("function"),
      function: Struct({ name: text, description: text, parameters: Shared.JsonObject }),
    }),
  ),
  tool_choice: optional(ToolChoice),
  stream: Literal(true),
  stream_options: Struct({ include_usage: Schema.Boolean }),
  store: optional(Schema.Boolean),
  reasoning_effort: optional(OpenAIOptions.OpenAIReasoningEffort),
  max_tokens: number,
  temperature: number,
  top_p: number,
  frequency_penalty: number,
  presence_penalty: number,
  seed: number,
  stop: Shared.optionalArray(text),
})
export type OpenAIChatBody = typeof OpenAIChatBody.Type

const lowerMedia = (part: MediaPart): UserContent => ({
  type: "image_url",
  image_url: { url: validateMedia(LABEL, part, IMAGE_MIMES).dataUrl },
})

/**
 * Text parts collapse into one string without a separator, so "Hel" and "lo" give "Hello". A
 * single picture keeps the whole list as items, in their order. An empty list counts as plain and
 * gives an empty string.
 */
const lowerUserMessage = (message: Message): ChatMessage => {
  const items = Shared.supportedContent(LABEL, message, ["text", "media"]).map(
    (part): UserContent => (part.type === "text" ? { type: "text", text: part.text } : lowerMedia(part)),
  )
  const plain = items.every((item) => item.type === "text")
  return { role: "user", content: plain ? items.map((item) => item.text).join("") : items }
}

/** Gemini refuses a call that comes back without the signature that it had. */
const signatureOf = ({ providerMetadata }: ToolCallPart) => {
  const signature: unknown = providerMetadata?.google?.thoughtSignature
  // Without a signature this gives false, and spreading false into the call adds no field.
  return typeof signature === "string" && { extra_content: { google: { thought_signature: signature } } }
}

const lowerAssistantMessage = (message: Message): ChatMessage => {
  const parts = Shared.supportedContent(LABEL, message, ["text", "reasoning", "tool-call"])
  const texts = parts.filter((part) => part.type === "text")
  const thoughts = parts.filter((part) => part.type === "reasoning").map((part) => part.text)
  const calls = parts
    .filter((part) => part.type === "tool-call")
    .map((part) => ({
      id: part.id,
      type: "function" as const,
      function: { name: part.name, arguments: Shared.encodeJson(part.input) },
      ...signatureOf(part),
    }))
  // Reasoning parts win over the field kept in the message's native data. That data is untyped,
  // hence the check for a string below.
  const reasoning: unknown =
    thoughts.length > 0 ? thoughts.join("") : message.native?.openaiCompatible?.reasoning_content
  // Missing text becomes null and not an empty string, and absent calls leave the key out.
  // isBareThought tests for exactly these two.
  return {
    role: "assistant",
    content: texts.length > 0 ? Shared.joinText(texts) : null,
    ...(calls.length > 0 && { tool_calls: calls }),
    ...(typeof reasoning === "string" && { reasoning_content: reasoning }),
  }
}

/** Servers refuse an answer without words and calls, and a turn that is stopped early leaves one for good. */
const isBareThought = (message: ChatMessage) =>
  message.role === "assistant" && message.content === null && !message.tool_calls

/**
 * The system prompt goes first, then the messages in their order. Pictures from tool results wait
 * in a list until the run of tool messages is over, and bare thoughts are removed at the end.
 */
const lowerMessages = (request: LLMRequest) => {
  const lowered: Array<ChatMessage> = []
  if (request.system.length > 0) lowered.push({ role: "system", content: Shared.joinText(request.system) })

  // A tool message can't hold a picture, and nothing may stand between tool messages: pictures follow as the user's.
  const images: Array<UserContent> = []
  const flushImages = () => {
    // The splice hands the waiting pictures over and empties the list in one step, so no picture
    // is sent twice.
    if (images.length > 0) lowered.push({ role: "user", content: images.splice(0) })
  }

  const addToolResults = (message: Message) => {
    for (const part of Shared.supportedContent(LABEL, message, ["tool-result"])) {
      // Only a result of type "content" can hold pictures. For other types items stays undefined,
      // and the result is sent as one text.
      const items = part.result.type === "content" ? toolContentParts(part.result.value) : undefined
      const content = items
        ? Shared.joinText(items.filter((item) => item.type === "text"))
        : Shared.toolResultText(part)
      lowered.push({ role: "tool", tool_call_id: part.id, content })
      // The tool message keeps the texts, and the pictures are queued for the next flush.
      for (const item of items ?? []) if (item.type === "media") images.push(lowerMedia(item))
    }
  }

  // An update is sent as the user's text and joins a user message directly before it: "Hello"
  // becomes "Hello", a line break and the update. A message that is a list gets one more text
  // item. After another role, or at the very start, the update becomes a message of its own.
  const addSystemUpdate = (text: string) => {
    const last = lowered.at(-1)
    if (last?.role !== "user") return void lowered.push({ role: "user", content: text })
    const { content } = last
    // The last entry is replaced with a new object, since the message types that come from the
    // schema are readonly.
    lowered[lowered.length - 1] = {
      role: "user",
      content: typeof content === "string" ? `${content}\n${text}` : [...content, { type: "text", text }],
    }
  }

  for (const message of request.messages) {
    // Flushing waits for the first message that is not a tool's, so results in a row stay
    // together. It must come before the message is added, or the pictures would land behind it.
    if (message.role !== "tool") flushImages()
    if (message.role === "tool") addToolResults(message)
    else if (message.role === "system") addSystemUpdate(Shared.wrappedSystemUpdate(LABEL, message).text)
    else lowered.push(message.role === "user" ? lowerUserMessage(message) : lowerAssistantMessage(message))
  }
  // A request often ends with tool results, and no later message would then flush their pictures.
  flushImages()
  return lowered.filter((message) => !isBareThought(message))
}

const lowerRequest = (request: LLMRequest): OpenAIChatBody => {
  const { model, generation } = request
  // An empty list of tools becomes undefined, which leaves out both the tools and the tool choice
  // below.
  const tools = Shared.nonEmpty(request.tools)?.map((tool) => ({
    type: "function" as const,
    function: {
      name: tool.name,
      description: tool.description,
      parameters: ToolSchema.openAI(ToolSchema.inputSchema(tool, model)),
    },
  }))
  // Matched even when there are no tools, so a choice of type "tool" without a name is refused in
  // that case too.
  const toolChoice = Shared.matchToolChoice<typeof ToolChoice.Type>(LABEL, request.toolChoice, {
    auto: "auto",
    none: "none",
    required: "required",
    tool: (name) => ({ type: "function", function: { name } }),
  })
  // Drops the undefined fields, so options that were not set don't appear in the body. Options
  // without a field here, such as topK, are not sent.
  return Shared.defined({
    model: model.id,
    messages: lowerMessages(request),
    tools,
    // The API refuses a tool choice without tools.
    tool_choice: tools && toolChoice,
    stream: true,
    stream_options: { include_usage: true },
    store: OpenAIOptions.store(request),
    reasoning_effort: OpenAIOptions.supportedEffort(LABEL, request),
    max_tokens: generation?.maxTokens,
    temperature: generation?.temperature,
    top_p: generation?.topP,
    frequency_penalty: generation?.frequencyPenalty,
    presence_penalty: generation?.presencePenalty,
    seed: generation?.seed,
    stop: generation?.stop,
  })
}

/**
 * The lowering is plain synchronous code, and attempt carries a refusal from one of its helpers
 * into the Effect as a failure.
 */
export const fromRequest = Effect.fn("OpenAIChat.fromRequest")((request: LLMRequest) =>
  Shared.attempt(() => lowerRequest(request)),
)
