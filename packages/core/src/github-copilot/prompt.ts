// What both protocols read from a prompt in the same way.
import {
  type JSONObject,
  type LanguageModelV3ToolResultOutput,
  type SharedV3ProviderOptions,
  UnsupportedFunctionalityError,
} from "@ai-sdk/provider"
import { convertToBase64 } from "@ai-sdk/provider-utils"

/** The Copilot options of a message or a part: cache marks, and what earlier answers left in their metadata. */
export const getOpenAIMetadata = (item: { readonly providerOptions?: SharedV3ProviderOptions }): JSONObject =>
  item.providerOptions?.copilot ?? {}

/** A text is taken to be in base64 already. */
export const dataUrl = (mediaType: string, data: Uint8Array | string) =>
  `data:${mediaType === "image/*" ? "image/jpeg" : mediaType};base64,${convertToBase64(data)}`

export const unsupportedFile = (mediaType: string) =>
  new UnsupportedFunctionalityError({ functionality: `file part media type ${mediaType}` })

export const outputText = (output: LanguageModelV3ToolResultOutput): string => {
  switch (output.type) {
    case "text":
    case "error-text":
      return output.value
    case "execution-denied":
      return output.reason ?? "Tool execution denied."
    default:
      return JSON.stringify(output.value)
  }
}
