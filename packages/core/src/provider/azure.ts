// What holds for Azure's providers in both generations.
import { construct, type SDK } from "./sdk/object.ts"

export const MISSING_RESOURCE =
  "AZURE_RESOURCE_NAME is missing, set it using env var or reconnecting the azure provider and setting it"

/** The first name that is not blank. */
export const resourceName = (...names: ReadonlyArray<unknown>) =>
  names.find((name): name is string => typeof name === "string" && name.trim() !== "")

export const selectLanguage = (sdk: SDK, id: string, useCompletionUrls: boolean) =>
  useCompletionUrls
    ? construct(sdk, id, "chat", "responses", "messages")
    : construct(sdk, id, "responses", "messages", "chat")
