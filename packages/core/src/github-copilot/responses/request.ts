// Turns the options of a call into the body of a Responses request. A setting that the model doesn't take is left out
// with a warning; it never fails the call.
import type { LanguageModelV3CallOptions, SharedV3Warning } from "@ai-sdk/provider"
import { parseProviderOptions } from "@ai-sdk/provider-utils"
import { convertToOpenAIResponsesInput } from "./convert-to-openai-responses-input.ts"
import { getResponsesModelConfig } from "./model-config.ts"
import { prepareResponsesTools } from "./openai-responses-prepare-tools.ts"
import { type Options, openaiResponsesProviderOptionsSchema, TOP_LOGPROBS_MAX } from "./options.ts"

type Call = LanguageModelV3CallOptions
type Rules = ReturnType<typeof getResponsesModelConfig>

interface Model {
  readonly modelId: string
  readonly config: { readonly fileIdPrefixes?: ReadonlyArray<string> }
}

/**
 * These warnings come first and in this order, whatever the order in the call.
 */
const NEVER_SENT = ["topK", "seed", "presencePenalty", "frequencyPenalty", "stopSequences"] as const

/**
 * Parses the provider options first, because the conversion of the prompt, the tools and the body
 * all depend on them. Rejects when the options don't fit the schema; everything that the model
 * merely doesn't support ends up in `warnings`.
 */
export const getArgs = async ({ modelId, config }: Model, call: Call) => {
  const { prompt, providerOptions, tools, toolChoice } = call
  const rules = getResponsesModelConfig(modelId)
  const schema = openaiResponsesProviderOptionsSchema
  const options: Options = (await parseProviderOptions({ provider: "copilot", providerOptions, schema })) ?? {}
  // Looks a provider tool up by its id, not by the name the caller gave it. The first match in the
  // caller's order wins, and without tools the result is `undefined`.
  const hosted = (...ids: ReadonlyArray<string>) =>
    tools?.find((tool) => tool.type === "provider" && ids.includes(tool.id))

  // The conversion needs a definite `store`, so a missing one counts as `true` here. The body
  // below still gets the option as given, so nothing is sent for it.
  const converted = await convertToOpenAIResponsesInput({
    prompt,
    systemMessageMode: rules.systemMessageMode,
    fileIdPrefixes: config.fileIdPrefixes,
    store: options.store ?? true,
    hasLocalShellTool: hosted("openai.local_shell") !== undefined,
  })
  const { strictJsonSchema = false, reasoningEffort: effort, reasoningSummary: summary } = options
  const prepared = prepareResponsesTools({ tools, toolChoice, strictJsonSchema })
  // `true` becomes 20 and a number stays as it is, so 5 gives 5. Both `false` and a missing option
  // give `undefined`, which keeps the field out of the body.
  const topLogprobs = options.logprobs === true ? TOP_LOGPROBS_MAX : options.logprobs || undefined
  const webSearch = hosted("openai.web_search", "openai.web_search_preview")
  // The caller's entries come first, then those that the other options call for. With `logprobs:
  // 5` and a web search tool, two entries are added. The body carries the list if it has entries
  // or if the caller gave one, even an empty one.
  const include = [
    ...(options.include ?? []),
    ...(topLogprobs ? ["message.output_text.logprobs"] : []),
    ...(webSearch ? ["web_search_call.action.sources"] : []),
    ...(hosted("openai.code_interpreter") ? ["code_interpreter_call.outputs"] : []),
  ]
  // Worked out once, so that the tier missing from the body and its warning can't disagree.
  const refusedTier = tierWarning(options.serviceTier, rules)

  // A field set to `undefined` disappears when the body is written as JSON, so leaving a setting
  // out needs no branch. `reasoning` is built when either the effort or the summary is given: a
  // summary of "auto" alone is sent as `{ summary: "auto" }`.
  const args = {
    model: modelId,
    input: converted.input,
    temperature: rules.isReasoningModel ? undefined : call.temperature,
    top_p: rules.isReasoningModel ? undefined : call.topP,
    max_output_tokens: call.maxOutputTokens,
    text: text(call.responseFormat, options.textVerbosity, strictJsonSchema),
    max_tool_calls: options.maxToolCalls,
    metadata: options.metadata,
    parallel_tool_calls: options.parallelToolCalls,
    previous_response_id: options.previousResponseId,
    store: options.store,
    user: options.user,
    instructions: options.instructions,
    service_tier: refusedTier ? undefined : options.serviceTier,
    include: options.include || include.length > 0 ? include : undefined,
    prompt_cache_key: options.promptCacheKey,
    safety_identifier: options.safetyIdentifier,
    top_logprobs: topLogprobs,
    reasoning: rules.isReasoningModel && (effort ?? summary) !== undefined ? { effort, summary } : undefined,
    tools: prepared.tools,
    tool_choice: prepared.toolChoice,
  }
  // The order is fixed, and the tests compare it: settings that are never sent, the prompt,
  // settings that don't fit the kind of model, the tier, then the tools.
  const warnings: Array<SharedV3Warning> = [
    ...given(call, NEVER_SENT).map((feature) => ({ type: "unsupported" as const, feature })),
    ...converted.warnings,
    ...(rules.isReasoningModel
      ? given(call, ["temperature", "topP"]).map(notFor("reasoning"))
      : given(options, ["reasoningEffort", "reasoningSummary"]).map(notFor("non-reasoning"))),
    ...(refusedTier ? [refusedTier] : []),
    ...prepared.toolWarnings,
  ]
  // The name under which the caller offered the web search, which may differ from its type. It is
  // `undefined` when no such tool was offered.
  return { args, warnings, webSearchToolName: webSearch?.name }
}

/**
 * Gives `undefined` when neither JSON nor a verbosity is asked for, so no `text` is sent. JSON
 * without a schema becomes `json_object`, where `strict`, the name and the description play no
 * part.
 */
const text = (format: Call["responseFormat"], verbosity: Options["textVerbosity"], strict: boolean) => {
  if (format?.type !== "json") return verbosity && { verbosity }
  const { schema, name = "response", description } = format
  return {
    format: schema ? { type: "json_schema", strict, name, description, schema } : { type: "json_object" },
    verbosity,
  }
}

/**
 * Compares with `undefined` and not for truth, so a temperature of 0 counts as given.
 */
const given = <T>(settings: T, names: ReadonlyArray<keyof T & string>) =>
  names.filter((name) => settings[name] !== undefined)

const unsupported = (feature: string, details: string): SharedV3Warning => ({ type: "unsupported", feature, details })

/**
 * Takes the kind first, so that the result can go straight to `map`; the index that `map` also
 * passes is ignored.
 */
const notFor = (kind: string) => (feature: string) =>
  unsupported(feature, `${feature} is not supported for ${kind} models`)

/**
 * Gives the warning for a tier that the model doesn't take, and `undefined` for any other,
 * including "auto" and no tier at all.
 */
const tierWarning = (tier: Options["serviceTier"], rules: Rules) => {
  if (tier === "flex" && !rules.supportsFlexProcessing) {
    return unsupported("serviceTier", "flex processing is only available for o3, o4-mini, and gpt-5 models")
  }
  if (tier === "priority" && !rules.supportsPriorityProcessing) {
    return unsupported(
      "serviceTier",
      "priority processing is only available for supported models (gpt-4, gpt-5, gpt-5-mini, o3, o4-mini) and requires Enterprise access. gpt-5-nano is not supported",
    )
  }
  return undefined
}
