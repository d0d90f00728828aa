// The body of a failure, which is the same in both protocols.
import { createJsonErrorResponseHandler } from "@ai-sdk/provider-utils"
import { z } from "zod"

export const openaiCompatibleErrorDataSchema = z.object({
  error: z.object({
    message: z.string(),
    type: z.string().nullish(),
    param: z.unknown().optional(),
    code: z.union([z.string(), z.number()]).nullish(),
  }),
})

export const failedResponseHandler = createJsonErrorResponseHandler({
  errorSchema: openaiCompatibleErrorDataSchema,
  errorToMessage: ({ error }) => error.message,
})
