// Lowers a request into the body of a streaming content generation. Calls and their results go by the tool's name
// alone: the API has no ids for them.
import { Effect, Predicate, Schema } from "effect"
import type {
  MediaPart,
  Message,
  ReasoningPart,
  TextPart,
  ToolCallPart,
  ToolResultPart,
} from "../../schema/messages.ts"
import type { LLMRequest } from "../../schema/request.ts"
import * as Shared from "../shared.ts"
import * as GeminiToolSchema from "../utils/gemini-tool-schema.ts"
import { MEDIA_MIMES, toolContentParts, validateMedia } from "../utils/media.ts"
import * as ToolSchema from "../utils/tool-schema.ts"
import { Part, Role } from "./content.ts"

/**
 * Names the provider in the errors of the shared helpers.
 */
const LABEL = "Gemini"

const { optional, Struct } = Schema
const text = Schema.String
const number = optional(Schema.Number)

/**
 * `allowedFunctionNames` narrows the mode "ANY", which is how a single tool is forced.
 */
const CallingConfig = Struct({
  mode: Schema.Literals(["AUTO", "NONE", "ANY"]),
  allowedFunctionNames: Shared.optionalArray(text),
})
/**
 * `parameters` is left out for a tool whose converted schema is empty.
 */
const Declaration = Struct({ name: text, description: text, parameters: optional(Shared.JsonObject) })

/**
 * The model is not part of the body; the route puts it into the path.
 */
export const GeminiBody = Struct({
  contents: Schema.Array(Struct({ role: Role, parts: Schema.Array(Part) })),
  systemInstruction: optional(Struct({ parts: Schema.Array(Struct({ text })) })),
  tools: Shared.optionalArray(Struct({ functionDeclarations: Schema.Array(Declaration) })),
  toolConfig: optional(Struct({ functionCallingConfig: CallingConfig })),
  generationConfig: optional(
    Struct({
      maxOutputTokens: number,
      temperature: number,
      topP: number,
      topK: number,
      stopSequences: Shared.optionalArray(text),
      thinkingConfig: optional(Struct({ thinkingBudget: number, includeThoughts: optional(Schema.Boolean) })),
    }),
  ),
})
export type GeminiBody = typeof GeminiBody.Type

/**
 * Also used for system updates and for the pictures of tool results, which are sent in user turns
 * as well.
 */
const lowerUserPart = (part: TextPart | MediaPart): Part => {
  if (part.type === "text") return { text: part.text }
  // The type sent is the one that the validation returns, not the one that the part states.
  const { mime, base64 } = validateMedia(LABEL, part, MEDIA_MIMES)
  return { inlineData: { mimeType: mime, data: base64 } }
}

const lowerModelPart = (part: TextPart | ReasoningPart | ToolCallPart): Part => {
  if (part.type === "text") return { text: part.text }
  // Metadata is untyped, so the signature is used only if it is a string. It has to go back with
  // the part that it came with.
  const thoughtSignature: unknown = part.providerMetadata?.google?.thoughtSignature
  const signed = typeof thoughtSignature === "string" ? { thoughtSignature } : {}
  // The flag marks the text as the model's thinking; without it the text would read as part of the
  // answer.
  if (part.type === "reasoning") return { text: part.text, thought: true, ...signed }
  return { functionCall: { name: part.name, args: part.input }, ...signed }
}

/**
 * One result can become several parts. A function response holds only text here, so a result with
 * "x" and a picture gives the response with "x", followed by the picture as inline data.
 */
const lowerToolResult = (part: ToolResultPart): Array<Part> => {
  const { name, result } = part
  // Undefined for results that are not a list of content. These are turned into text as a whole
  // and have no files.
  const items = result.type === "content" ? toolContentParts(result.value) : undefined
  const content = items ? Shared.joinText(items.filter((item) => item.type === "text")) : Shared.toolResultText(part)
  const files = items?.filter((item) => item.type === "media").map(lowerUserPart) ?? []
  return [{ functionResponse: { name, response: { name, content } } }, ...files]
}

const lowerParts = (message: Message): Array<Part> => {
  switch (message.role) {
    case "system":
      // The API has no system role inside a conversation, so the update is sent as wrapped user
      // text.
      return [lowerUserPart(Shared.wrappedSystemUpdate(LABEL, message))]
    case "user":
      return Shared.supportedContent(LABEL, message, ["text", "media"]).map(lowerUserPart)
    case "assistant":
      return Shared.supportedContent(LABEL, message, ["text", "reasoning", "tool-call"]).map(lowerModelPart)
    case "tool":
      // Flattened because a result with files yields more than one part.
      return Shared.supportedContent(LABEL, message, ["tool-result"]).flatMap(lowerToolResult)
  }
}

const lowerMessages = (request: LLMRequest) => {
  const contents: Array<{ role: typeof Role.Type; parts: Array<Part> }> = []
  for (const message of request.messages) {
    const parts = lowerParts(message)
    const last = contents.at(-1)
    // An update is added to the user turn before it, if there is one. Other messages open a turn
    // of their own. `parts` is an array made by `lowerParts`, so the request itself does not
    // change.
    if (message.role === "system" && last?.role === "user") last.parts.push(...parts)
    else contents.push({ role: message.role === "assistant" ? "model" : "user", parts })
  }
  return contents
}

const lowerTools = ({ model, tools, toolChoice }: LLMRequest) => {
  // The caller spreads the result, and spreading `undefined` adds no keys, so neither `tools` nor
  // `toolConfig` appears in the body.
  if (tools.length === 0 || toolChoice?.type === "none") return undefined
  // `defined` drops `parameters` when the conversion gives nothing, as for a bare { type: "object"
  // }.
  const functionDeclarations = tools.map((tool) =>
    Shared.defined({
      name: tool.name,
      description: tool.description,
      parameters: GeminiToolSchema.convert(ToolSchema.inputSchema(tool, model)),
    }),
  )
  // A tool called "read" gives the mode "ANY" with "read" as the only allowed name, while
  // "required" leaves the choice among all the declared tools.
  const functionCallingConfig = Shared.matchToolChoice<typeof CallingConfig.Type>(LABEL, toolChoice, {
    auto: { mode: "AUTO" },
    none: { mode: "NONE" },
    required: { mode: "ANY" },
    tool: (name) => ({ mode: "ANY", allowedFunctionNames: [name] }),
  })
  // Without a choice from the caller there is no `toolConfig`, and the API's own default applies.
  return { tools: [{ functionDeclarations }], toolConfig: functionCallingConfig && { functionCallingConfig } }
}

const lowerRequest = (request: LLMRequest): GeminiBody => {
  const { generation, system } = request
  // Provider options are not checked beforehand, so both values are tested by type below and
  // dropped if they do not fit. The tests look at the type and not at truth, so a budget of 0 is
  // sent.
  const { thinkingBudget, includeThoughts } = request.providerOptions?.gemini?.thinkingConfig ?? {}
  // Empty objects disappear from the inside out: with no valid thinking option `thinkingConfig` is
  // undefined, and if the other settings are unset too, `generationConfig` is left out as well.
  return Shared.defined({
    contents: lowerMessages(request),
    systemInstruction: system.length > 0 ? { parts: [{ text: Shared.joinText(system) }] } : undefined,
    ...lowerTools(request),
    generationConfig: Shared.unlessEmpty({
      maxOutputTokens: generation?.maxTokens,
      temperature: generation?.temperature,
      topP: generation?.topP,
      topK: generation?.topK,
      stopSequences: generation?.stop,
      thinkingConfig: Shared.unlessEmpty({
        thinkingBudget: Predicate.isNumber(thinkingBudget) ? thinkingBudget : undefined,
        includeThoughts: Predicate.isBoolean(includeThoughts) ? includeThoughts : undefined,
      }),
    }),
  })
}

/**
 * Refused content or media is thrown during lowering, and `attempt` makes it a failure of the
 * effect.
 */
export const fromRequest = Effect.fn("Gemini.fromRequest")((request: LLMRequest) =>
  Shared.attempt(() => lowerRequest(request)),
)
