// Each protocol's route beside the vendor's own SDK package for it, so that both can be given the same bytes.
import { createAmazonBedrock } from "@ai-sdk/amazon-bedrock"
import { createAnthropic } from "@ai-sdk/anthropic"
import { createGoogleGenerativeAI } from "@ai-sdk/google"
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import * as Providers from "../providers/index.ts"

/**
 * A replaced `fetch` lets a caller change how the bytes are delivered to either side.
 */
type Settings = { readonly baseURL: string; readonly apiKey: string; readonly fetch?: typeof fetch }

/**
 * Both sides of an entry take the same settings and the model id "m". What only the SDK is given,
 * such as a name or a region, is added in `theirs`.
 */
export const vendors = {
  chat: {
    ours: (settings: Settings) => Providers.OpenAICompatible.configure(settings).model("m"),
    theirs: (settings: Settings) => createOpenAICompatible({ ...settings, name: "p" }).chatModel("m"),
  },
  responses: {
    // Responses is asked for by name on both sides, so the protocol doesn't depend on a provider's
    // default.
    ours: (settings: Settings) => Providers.OpenAI.configure(settings).responses("m"),
    theirs: (settings: Settings) => createOpenAI(settings).responses("m"),
  },
  anthropic: {
    ours: (settings: Settings) => Providers.Anthropic.configure(settings).model("m"),
    theirs: (settings: Settings) => createAnthropic(settings).languageModel("m"),
  },
  gemini: {
    ours: (settings: Settings) => Providers.Google.configure(settings).model("m"),
    theirs: (settings: Settings) => createGoogleGenerativeAI(settings).languageModel("m"),
  },
  bedrock: {
    ours: (settings: Settings) => Providers.AmazonBedrock.configure(settings).model("m"),
    theirs: (settings: Settings) => createAmazonBedrock({ ...settings, region: "us-east-1" }).languageModel("m"),
  },
}
export type Vendor = keyof typeof vendors

/**
 * Calls the model's `doStream` directly, below the SDK's `streamText`, so the parts come as the
 * vendor package emits them. At this level the prompt must be a list of messages whose user
 * content is a list of parts, not a plain string.
 */
export const vendorStream = async (vendor: Vendor, settings: Settings) => {
  const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "Hi" }] }]
  return (await vendors[vendor].theirs(settings).doStream({ prompt })).stream
}
