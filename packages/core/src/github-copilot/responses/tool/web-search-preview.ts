// The earlier form of the hosted web search, which can't be held to certain domains. It answers with the same items.
import { createProviderToolFactory } from "@ai-sdk/provider-utils"
import type { z } from "zod"
import { webSearchArgsSchema, webSearchInputSchema } from "./web-search.ts"

const argsSchema = webSearchArgsSchema.omit({ filters: true })

export const webSearchPreview = createProviderToolFactory<
  z.infer<typeof webSearchInputSchema>,
  z.infer<typeof argsSchema>
>({ id: "openai.web_search_preview", inputSchema: webSearchInputSchema })

export const webSearchPreviewRecord = (args: unknown) => {
  const { searchContextSize, userLocation } = argsSchema.parse(args)
  return { type: "web_search_preview", search_context_size: searchContextSize, user_location: userLocation }
}
