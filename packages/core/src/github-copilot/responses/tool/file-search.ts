// The hosted tool that searches the files of the service's vector stores.
import { createProviderToolFactoryWithOutputSchema } from "@ai-sdk/provider-utils"
import { z } from "zod"

const comparison = z.object({
  key: z.string(),
  type: z.enum(["eq", "ne", "gt", "gte", "lt", "lte"]),
  value: z.union([z.string(), z.number(), z.boolean()]),
})

/**
 * Written by hand because a schema that contains itself can't have its type inferred from itself.
 */
type Filter = z.infer<typeof comparison> | { type: "and" | "or"; filters: Array<Filter> }

/**
 * The lazy wrapper puts off reading `filter` until something is parsed; its own initializer could
 * not use it yet. Groups nest to any depth, as in an "and" of one "eq" comparison and an "or"
 * group.
 */
const filter: z.ZodType<Filter> = z.lazy(() =>
  z.union([comparison, z.object({ type: z.enum(["and", "or"]), filters: z.array(filter) })]),
)

const argsSchema = z.object({
  vectorStoreIds: z.array(z.string()),
  maxNumResults: z.number().optional(),
  ranking: z.object({ ranker: z.string(), scoreThreshold: z.number() }).partial().optional(),
  filters: filter.optional(),
})

const queries = z.array(z.string())
/**
 * A plain object rather than a schema, so that both result shapes can spread it and add the file's
 * id as `fileId` or `file_id`.
 */
const hit = { attributes: z.record(z.string(), z.unknown()), filename: z.string(), score: z.number(), text: z.string() }

const outputSchema = z.object({ queries, results: z.array(z.object({ ...hit, fileId: z.string() })).nullable() })

export const fileSearch = createProviderToolFactoryWithOutputSchema<
  object,
  z.infer<typeof outputSchema>,
  z.infer<typeof argsSchema>
>({ id: "openai.file_search", inputSchema: z.object({}), outputSchema })

export const fileSearchRecord = (args: unknown) => {
  const { vectorStoreIds, maxNumResults, ranking, filters } = argsSchema.parse(args)
  // Only the names change. A missing ranking stays undefined instead of becoming an empty object,
  // and the filters need no renaming at any depth.
  return {
    type: "file_search",
    vector_store_ids: vectorStoreIds,
    max_num_results: maxNumResults,
    ranking_options: ranking && { ranker: ranking.ranker, score_threshold: ranking.scoreThreshold },
    filters,
  }
}

export const fileSearchCallItem = z.object({
  type: z.literal("file_search_call"),
  id: z.string(),
  queries,
  results: z.array(z.object({ ...hit, file_id: z.string() })).nullish(),
})

/**
 * Turns a wire item into the tool's output. Missing and null results both become null, because the
 * output schema has no place for undefined; an empty list stays an empty list.
 */
export const toFileSearchResult = ({ queries, results }: z.infer<typeof fileSearchCallItem>) => ({
  queries,
  results:
    results?.map(({ attributes, file_id: fileId, filename, score, text }) => ({
      attributes,
      fileId,
      filename,
      score,
      text,
    })) ?? null,
})
