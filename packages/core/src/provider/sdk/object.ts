// What the SDK packages have in common, as far as the server uses it.
import type { LanguageModelV3 } from "@ai-sdk/provider"

export type LanguageModel = LanguageModelV3
type Constructor = (modelID: string) => LanguageModel

/** The provider object that a package makes. The constructors beside `languageModel` speak one API each. */
export interface SDK {
  readonly languageModel: Constructor
  readonly responses?: Constructor
  readonly chat?: Constructor
  readonly messages?: Constructor
}

/** Makes a model through the first of these APIs that the package has, or else as the package does by default. */
export const construct = (sdk: SDK, modelID: string, ...apis: ReadonlyArray<"responses" | "chat" | "messages">) => {
  const api = apis.find((name) => sdk[name]) ?? "languageModel"
  return sdk[api]!(modelID)
}

/** Options for a package, for a provider or for a model: each package knows its own. */
export type Options = Record<string, any>

/** The first value that is there and not empty. */
export const first = (...values: ReadonlyArray<unknown>): string | undefined =>
  values.find((value): value is string => typeof value === "string" && value !== "")

export type Factory = (options: Options) => SDK
