// Lowers a request into the body of a Responses call.
import { Effect, Schema } from "effect"
import type { LLMRequest } from "../../schema/request.ts"
import * as Shared from "../shared.ts"
import * as OpenAIOptions from "../utils/openai-options.ts"
import * as ToolSchema from "../utils/tool-schema.ts"
import { InputItem, LABEL, lowerMessages } from "./input.ts"

const { Literal, optional, Struct } = Schema
const text = Schema.String
const number = optional(Schema.Number)

const ToolChoice = Schema.Union([
  Schema.Literals(["auto", "none", "required"]),
  Struct({ type: Literal("function"), name: text }),
])

/**
 * The WebSocket route builds the check of its own message from these fields, leaving out `stream`,
 * so a change here reaches both transports.
 */
export const OpenAIResponsesBody = Struct({
  model: text,
  input: Schema.Array(InputItem),
  instructions: optional(text),
  tools: Shared.optionalArray(
    Struct({
      type: Literal("function"),
      name: text,
      description: text,
      parameters: Shared.JsonObject,
      strict: optional(Schema.Boolean),
    }),
  ),
  tool_choice: optional(ToolChoice),
  store: optional(Schema.Boolean),
  service_tier: optional(OpenAIOptions.OpenAIServiceTier),
  prompt_cache_key: optional(text),
  include: Shared.optionalArray(OpenAIOptions.OpenAIResponseIncludable),
  reasoning: optional(
    Struct({ effort: optional(OpenAIOptions.OpenAIReasoningEffort), summary: optional(Literal("auto")) }),
  ),
  text: optional(Struct({ verbosity: optional(OpenAIOptions.OpenAITextVerbosity) })),
  max_output_tokens: number,
  temperature: number,
  top_p: number,
  stream: Literal(true),
})
export type OpenAIResponsesBody = typeof OpenAIResponsesBody.Type

/**
 * Empty strings for the instructions or the cache key become undefined and are later left out. The
 * nested objects vanish when none of their fields is set: a summary of "auto" with no effort gives
 * `{ summary: "auto" }`, while neither gives no `reasoning` at all.
 */
const lowerOptions = (request: LLMRequest) => ({
  instructions: OpenAIOptions.instructions(request) || undefined,
  store: OpenAIOptions.store(request),
  service_tier: OpenAIOptions.serviceTier(request),
  prompt_cache_key: OpenAIOptions.promptCacheKey(request) || undefined,
  include: OpenAIOptions.include(request),
  reasoning: Shared.unlessEmpty({
    effort: OpenAIOptions.supportedEffort(LABEL, request),
    summary: OpenAIOptions.reasoningSummary(request),
  }),
  text: Shared.unlessEmpty({ verbosity: OpenAIOptions.textVerbosity(request) }),
})

/**
 * Throws an `LLMError` for content or a tool choice that the protocol can't express, so it has to
 * run inside `Shared.attempt`.
 */
const lowerRequest = (request: LLMRequest): OpenAIResponsesBody => {
  const { model, generation } = request
  const options = lowerOptions(request)
  // Removes only the undefined fields of the top level. A value such as `store: false` or a
  // temperature of 0 stays in the body.
  return Shared.defined({
    model: model.id,
    input: lowerMessages(request),
    tools: Shared.nonEmpty(request.tools)?.map((tool) => ({
      type: "function" as const,
      name: tool.name,
      description: tool.description,
      parameters: ToolSchema.openAI(ToolSchema.inputSchema(tool, model)),
      strict: false,
    })),
    tool_choice: Shared.matchToolChoice<typeof ToolChoice.Type>(LABEL, request.toolChoice, {
      auto: "auto",
      none: "none",
      required: "required",
      // `matchToolChoice` has already refused an empty name when this runs.
      tool: (name) => ({ type: "function", name }),
    }),
    ...options,
    max_output_tokens: generation?.maxTokens,
    temperature: generation?.temperature,
    top_p: generation?.topP,
    stream: true,
  })
}

/**
 * Turns what the lowering throws into the effect's failure; anything that is no `LLMError` becomes
 * a defect.
 */
export const fromRequest = Effect.fn("OpenAIResponses.fromRequest")((request: LLMRequest) =>
  Shared.attempt(() => lowerRequest(request)),
)
