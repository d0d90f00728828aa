// Turns a model call that is described in the shapes of the provider SDKs into a request of the model client library.
import { type ContentPart, LLM, type Message, type Model, SystemPart, ToolResultPart } from "@zodezidez/llm"
import type { FacadeOptions } from "@zodezidez/llm/provider"
import * as Providers from "@zodezidez/llm/providers/index"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import type { ModelMessage } from "ai"
import { Predicate, Record } from "effect"
import type * as Provider from "../../provider/provider.ts"

/**
 * In this module the name hides the platform's global Headers class and means a plain map from
 * names to strings.
 */
type Headers = Readonly<Record<string, string>>
type Fields = Readonly<Record<string, unknown>>

export interface Input extends Pick<LLM.RequestInput, "toolChoice" | "providerOptions"> {
  readonly model: Provider.Model
  readonly apiKey?: string | undefined
  readonly baseURL?: string | undefined
  readonly headers?: Headers | undefined
  readonly system?: ReadonlyArray<string> | undefined
  readonly messages: ReadonlyArray<ModelMessage>
  readonly tools?: Readonly<Record<string, { readonly description?: string; readonly inputSchema?: unknown }>>
  readonly temperature?: number | undefined
  readonly topP?: number | undefined
  readonly topK?: number | undefined
  readonly maxOutputTokens?: number | undefined
}

/**
 * Declared for a tool whose schema isn't an object, so that the tool is still offered, as one
 * without fields. The runtime module falls back on the same value.
 */
export const NO_PARAMETERS = { type: "object", properties: {} }

const refusal = (what: string) => new Error(`Native LLM request adapter ${what}`)

const textOr = (value: unknown, fallback = "") => (typeof value === "string" ? value : fallback)

/**
 * The first of the two fields that still has entries wins, so providerMetadata goes before
 * providerOptions. Entries that aren't records are dropped first: { providerMetadata: { a: 1 },
 * providerOptions: { anthropic: { signature: "S" } } } gives the anthropic entry, because the
 * first field is empty after the filter. Undefined when neither has one.
 */
const metadataOf = ({ providerMetadata, providerOptions }: Fields): ProviderMetadata | undefined =>
  [providerMetadata, providerOptions]
    .filter(isRecord)
    .map((entries) => Record.filter(entries, isRecord))
    .find((entries) => Object.keys(entries).length > 0)

/**
 * Calls and their results read id and name through the same code, so a result keeps the id by
 * which it is matched to its call. A missing id or name becomes an empty text and isn't refused.
 */
const callOf = (part: Fields) => ({
  id: textOr(part.toolCallId),
  name: textOr(part.toolName),
  providerExecuted: typeof part.providerExecuted === "boolean" ? part.providerExecuted : undefined,
  providerMetadata: metadataOf(part),
})

const toPart = (part: unknown): ContentPart => {
  if (!isRecord(part)) throw refusal("only supports object content parts")
  switch (part.type) {
    case "text":
    case "reasoning":
      return { type: part.type, text: textOr(part.text), providerMetadata: metadataOf(part) }
    case "file": {
      const { data, filename } = part
      // A URL object is refused here too, since it is neither text nor bytes.
      if (typeof data !== "string" && !(data instanceof Uint8Array)) {
        throw refusal("only supports file parts with string or Uint8Array data")
      }
      const mediaType = textOr(part.mediaType, "application/octet-stream")
      return { type: "media", mediaType, data, ...(typeof filename === "string" && { filename }) }
    }
    case "tool-call":
      return { type: "tool-call", ...callOf(part), input: part.input }
    case "tool-result": {
      // A bare value is wrapped, so that the lines below see one shape.
      const output = isRecord(part.output) ? part.output : { type: "json", value: part.output }
      // Just error-text turns into an error; error-json goes as plain json. An output without a
      // value field is passed whole: { type: "execution-denied" } becomes the json value { type:
      // "execution-denied" }, so the model can still read what happened.
      const resultType = output.type === "text" ? "text" : output.type === "error-text" ? "error" : "json"
      return ToolResultPart.make({ ...callOf(part), result: "value" in output ? output.value : output, resultType })
    }
    default:
      throw refusal(`does not support ${part.type} content parts`)
  }
}

/**
 * Gets no system messages, because request takes them out before. Text content passes as it is,
 * and a list is converted part by part, which throws at the first part without a form.
 */
const toMessage = ({ role, content, providerOptions }: ModelMessage): Parameters<typeof Message.make>[0] => ({
  role,
  content: typeof content === "string" ? content : content.map(toPart),
  // The Chat protocol looks under `openaiCompatible` for reasoning that was moved out of the content.
  ...(isRecord(providerOptions) && { native: { providerOptions, openaiCompatible: providerOptions.openaiCompatible } }),
})

/**
 * The SDK's jsonSchema() helper wraps a schema in an object with a jsonSchema field; that is
 * unwrapped here, and another object is taken to be the schema itself.
 */
const jsonSchemaOf = (schema: unknown) => {
  if (!isRecord(schema)) return NO_PARAMETERS
  return isRecord(schema.jsonSchema) ? schema.jsonSchema : schema
}

/** The model's package says which facade serves it. */
export const model = (input: Input | Provider.Model, extraHeaders?: Headers): Model => {
  // A field called model tells an Input from a bare model record, which brings neither key nor
  // base URL of its own.
  const {
    model: record,
    apiKey,
    baseURL,
  }: Pick<Input, "model" | "apiKey" | "baseURL"> = "model" in input ? input : { model: input }
  const { api, limit, providerID } = record
  // The caller's base URL goes before the record's, and extraHeaders replace the record's headers
  // of the same name.
  const options = {
    apiKey: apiKey || undefined,
    baseURL: baseURL ?? (api.url || undefined),
    headers: { ...record.headers, ...extraHeaders },
    limits: { context: limit.context, output: limit.output },
  } satisfies FacadeOptions
  // A function, so that the check runs just for the packages below that call it. The others may go
  // without a base URL.
  const addressed = () => {
    if (!options.baseURL) throw refusal(`requires a base URL for ${providerID}/${record.id}`)
    return options
  }
  switch (api.npm) {
    case "@ai-sdk/openai":
      return Providers.OpenAI.configure(options).responses(api.id)
    case "@ai-sdk/azure":
      return Providers.Azure.configure(addressed()).responses(api.id)
    case "@ai-sdk/anthropic":
      return Providers.Anthropic.configure(options).model(api.id)
    case "@ai-sdk/google":
      return Providers.Google.configure(options).model(api.id)
    case "@ai-sdk/amazon-bedrock":
      return Providers.AmazonBedrock.configure(options).model(api.id)
    case "@ai-sdk/openai-compatible":
      return Providers.OpenAICompatible.configure({ ...addressed(), provider: providerID }).model(api.id)
    case "@openrouter/ai-sdk-provider":
      return Providers.OpenRouter.configure(options).model(api.id)
    default:
      throw refusal(`does not support provider package ${api.npm}`)
  }
}

/** Throws on content or a package that the library has no form for. */
export const request = (input: Input) => {
  const { messages, system = [], tools = {}, temperature, topP, topK, maxOutputTokens: maxTokens } = input
  const generation = { temperature, topP, topK, maxTokens }
  // System messages leave the conversation, wherever they stood, and follow the texts of
  // input.system in their own order: system ["a"] and a later system message "b" give "a", "b".
  const systemTexts = messages.flatMap((message) => (message.role === "system" ? message.content : []))
  // The generation settings are left out altogether when none of the four is set. One that is set,
  // even to 0, keeps the whole object.
  return LLM.request({
    model: model(input, input.headers),
    system: [...system, ...systemTexts].map((text) => SystemPart.make(text)),
    messages: messages.filter(({ role }) => role !== "system").map(toMessage),
    tools: Object.entries(tools).map(([name, { description = "", inputSchema }]) => ({
      name,
      description,
      inputSchema: jsonSchemaOf(inputSchema),
    })),
    toolChoice: input.toolChoice,
    providerOptions: input.providerOptions,
    generation: Object.values(generation).some(Predicate.isNotUndefined) ? generation : undefined,
  })
}
