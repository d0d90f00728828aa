// The hosted tool that searches the web.
import { createProviderToolFactory } from "@ai-sdk/provider-utils"
import { z } from "zod"

/**
 * The preview tool derives its arguments from this schema by omitting `filters`. `partial` reaches
 * the top level only: a given `userLocation` must still carry its `type`.
 */
export const webSearchArgsSchema = z
  .object({
    filters: z.object({ allowedDomains: z.array(z.string()).optional() }),
    searchContextSize: z.enum(["low", "medium", "high"]),
    userLocation: z.object({
      type: z.literal("approximate"),
      country: z.string().optional(),
      city: z.string().optional(),
      region: z.string().optional(),
      timezone: z.string().optional(),
    }),
  })
  .partial()

/**
 * A call may come with a null action or none, but one of another type than these three fails the
 * parse.
 */
const action = z
  .discriminatedUnion("type", [
    z.object({ type: z.literal("search"), query: z.string().nullish() }),
    z.object({ type: z.literal("open_page"), url: z.string() }),
    z.object({ type: z.literal("find"), url: z.string(), pattern: z.string() }),
  ])
  .nullish()

export const webSearchInputSchema = z.object({ action })

export const webSearch = createProviderToolFactory<
  z.infer<typeof webSearchInputSchema>,
  z.infer<typeof webSearchArgsSchema>
>({ id: "openai.web_search", inputSchema: webSearchInputSchema })

export const webSearchRecord = (args: unknown) => {
  const { filters, searchContextSize, userLocation } = webSearchArgsSchema.parse(args)
  // `filters: {}` becomes an object whose `allowed_domains` is undefined, while missing filters
  // stay undefined. The location passes unchanged, since its keys are the same on both sides.
  return {
    type: "web_search",
    filters: filters && { allowed_domains: filters.allowedDomains },
    search_context_size: searchContextSize,
    user_location: userLocation,
  }
}

export const webSearchCallItem = z.object({
  type: z.literal("web_search_call"),
  id: z.string(),
  status: z.string(),
  action,
})
