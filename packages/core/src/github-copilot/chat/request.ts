// Turns the options of a call into the body of a chat request, with warnings for what can't be sent.
import { type LanguageModelV3CallOptions, type SharedV3Warning, UnsupportedFunctionalityError } from "@ai-sdk/provider"
import { parseProviderOptions } from "@ai-sdk/provider-utils"
import { z } from "zod"
import { convertToOpenAICompatibleChatMessages } from "./convert-to-openai-compatible-chat-messages.ts"

/**
 * The options that have a meaning of their own here. Parsing drops keys that aren't listed, and
 * getArgs sends those on separately, so adding a key here also stops it from being passed through
 * under its own name.
 */
export const openaiCompatibleProviderOptions = z.object({
  user: z.string().optional(),
  reasoningEffort: z.string().optional(),
  textVerbosity: z.string().optional(),
  thinking_budget: z.number().optional(),
})

interface Model {
  readonly modelId: string
  readonly providerOptionsName: string
  readonly config: { readonly supportsStructuredOutputs?: boolean }
}

/**
 * Rejects when known options don't fit the schema, or when the prompt or tool choice can't be
 * expressed; lesser losses become warnings.
 */
export const getArgs = async ({ modelId, providerOptionsName, config }: Model, call: LanguageModelV3CallOptions) => {
  const { providerOptions, responseFormat: format } = call
  const read = (provider: string) =>
    parseProviderOptions({ provider, providerOptions, schema: openaiCompatibleProviderOptions })
  // The groups are merged key by key and the model's own name wins: effort "low" under "copilot"
  // and "high" under "github-copilot" gives "high", while a user set only under "copilot" stays.
  const options = { ...(await read("copilot")), ...(await read(providerOptionsName)) }
  // Taken from the raw options, since the parsed ones have lost unknown keys. Only the group under
  // the model's own name is passed through.
  const passedThrough = Object.entries(providerOptions?.[providerOptionsName] ?? {}).filter(
    ([key]) => !Object.hasOwn(openaiCompatibleProviderOptions.shape, key),
  )

  const warnings: Array<SharedV3Warning> = []
  if (call.topK !== undefined) warnings.push({ type: "unsupported", feature: "topK" })
  // The call still goes out, asking for JSON without the schema, so the caller must learn that the
  // shape isn't enforced.
  if (format?.type === "json" && format.schema && !config.supportsStructuredOutputs) {
    const details = "JSON response format schema is only supported with structuredOutputs"
    warnings.push({ type: "unsupported", feature: "responseFormat", details })
  }
  const { tools, toolChoice, toolWarnings } = prepareTools(call)

  // Settings that weren't given stay undefined here and vanish when the body is written as JSON.
  // The order of the fields matters, as a later one replaces an earlier one of the same name.
  const args = {
    model: modelId,
    user: options.user,
    max_tokens: call.maxOutputTokens,
    temperature: call.temperature,
    top_p: call.topP,
    frequency_penalty: call.frequencyPenalty,
    presence_penalty: call.presencePenalty,
    response_format: responseFormat(format, config.supportsStructuredOutputs),
    stop: call.stopSequences,
    seed: call.seed,
    // These may replace the fields above, but not those below.
    ...Object.fromEntries(passedThrough),
    reasoning_effort: options.reasoningEffort,
    verbosity: options.textVerbosity,
    messages: convertToOpenAICompatibleChatMessages(call.prompt),
    tools,
    tool_choice: toolChoice,
    thinking_budget: options.thinking_budget,
  }
  return { args, warnings: [...warnings, ...toolWarnings] }
}

const responseFormat = (format: LanguageModelV3CallOptions["responseFormat"], takesSchema = false) => {
  if (format?.type !== "json") return undefined
  const { schema, name = "response", description } = format
  // Plain JSON mode serves both a format without a schema and a model that takes none.
  if (!takesSchema || !schema) return { type: "json_object" }
  return { type: "json_schema", json_schema: { schema, name, description } }
}

export const prepareTools = ({ tools, toolChoice }: Pick<LanguageModelV3CallOptions, "tools" | "toolChoice">) => {
  // An empty list counts as no tools. The choice is dropped with it, so that "required" never goes
  // out with nothing to choose from.
  if (!tools?.length) return { tools: undefined, toolChoice: undefined, toolWarnings: [] }
  return {
    tools: tools
      .filter((tool) => tool.type !== "provider")
      .map(({ name, description, inputSchema }) => ({
        type: "function",
        function: { name, description, parameters: inputSchema },
      })),
    toolChoice: toolChoice && choice(toolChoice),
    toolWarnings: tools
      .filter((tool) => tool.type === "provider")
      .map(({ type }): SharedV3Warning => ({ type: "unsupported", feature: `tool type: ${type}` })),
  }
}

/**
 * A named tool becomes an object, such as "read" to a function choice with that name; the three
 * plain modes keep their names. The throw catches values that get past the types at run time.
 */
const choice = (chosen: NonNullable<LanguageModelV3CallOptions["toolChoice"]>) => {
  if (chosen.type === "tool") return { type: "function", function: { name: chosen.toolName } }
  if (["auto", "none", "required"].includes(chosen.type)) return chosen.type
  throw new UnsupportedFunctionalityError({ functionality: `tool choice type: ${chosen.type}` })
}
