// The hosted tool that draws an image; its result is the image in base64.
import { createProviderToolFactoryWithOutputSchema } from "@ai-sdk/provider-utils"
import { z } from "zod"

/**
 * Strict, so an unknown or misspelt option fails the parse, where a plain object schema would
 * silently drop it. `partial` makes each option optional, so `{}` is valid. Both number ranges
 * include their ends and take whole numbers only: 3 partial images pass, 4 or 1.5 fail.
 */
const argsSchema = z
  .strictObject({
    background: z.enum(["auto", "opaque", "transparent"]),
    inputFidelity: z.enum(["low", "high"]),
    inputImageMask: z.object({ fileId: z.string(), imageUrl: z.string() }).partial(),
    model: z.string(),
    moderation: z.literal("auto"),
    outputCompression: z.int().min(0).max(100),
    outputFormat: z.enum(["png", "jpeg", "webp"]),
    partialImages: z.int().min(0).max(3),
    quality: z.enum(["auto", "low", "medium", "high"]),
    size: z.enum(["1024x1024", "1024x1536", "1536x1024", "auto"]),
  })
  .partial()

const outputSchema = z.object({ result: z.string() })

export const imageGeneration = createProviderToolFactoryWithOutputSchema<
  object,
  z.infer<typeof outputSchema>,
  z.infer<typeof argsSchema>
>({ id: "openai.image_generation", inputSchema: z.object({}), outputSchema })

export const imageGenerationRecord = (given: unknown) => {
  // The mask is taken apart from the rest because its own keys need renaming too. It is not
  // strict: unknown keys inside it are dropped.
  const { inputImageMask: mask, ...args } = argsSchema.parse(given)
  // Options that were not given stay as undefined keys, which vanish when the record becomes JSON.
  return {
    type: "image_generation",
    background: args.background,
    input_fidelity: args.inputFidelity,
    input_image_mask: mask && { file_id: mask.fileId, image_url: mask.imageUrl },
    model: args.model,
    moderation: args.moderation,
    partial_images: args.partialImages,
    quality: args.quality,
    output_compression: args.outputCompression,
    output_format: args.outputFormat,
    size: args.size,
  }
}

export const imageGenerationCallItem = z.object({
  type: z.literal("image_generation_call"),
  id: z.string(),
  result: z.string(),
})
