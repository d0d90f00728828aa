// The hosted tool that runs the model's code in a container of the service.
import { createProviderToolFactoryWithOutputSchema } from "@ai-sdk/provider-utils"
import { z } from "zod"

/**
 * A string container goes out unchanged; the object form can only list files. Leaving the field
 * out is valid too.
 */
const argsSchema = z.object({
  container: z.union([z.string(), z.object({ fileIds: z.array(z.string()).optional() })]).optional(),
})

/**
 * Shared by the tool's schemas and the wire item below, so a null code or null outputs pass in
 * both.
 */
const code = z.string().nullable()
const outputs = z
  .array(
    z.discriminatedUnion("type", [
      z.object({ type: z.literal("logs"), logs: z.string() }),
      z.object({ type: z.literal("image"), url: z.string() }),
    ]),
  )
  .nullable()

const inputSchema = z.object({ code, containerId: z.string() })
const outputSchema = z.object({ outputs })

export const codeInterpreter = createProviderToolFactoryWithOutputSchema<
  z.infer<typeof inputSchema>,
  z.infer<typeof outputSchema>,
  z.infer<typeof argsSchema>
>({ id: "openai.code_interpreter", inputSchema, outputSchema })

export const codeInterpreterRecord = (args: unknown) => {
  const { container } = argsSchema.parse(args)
  // Without a string the record asks for an automatic container: `{}` gives `{ type: "auto",
  // file_ids: undefined }`, and JSON.stringify drops the undefined key.
  return {
    type: "code_interpreter",
    container: typeof container === "string" ? container : { type: "auto", file_ids: container?.fileIds },
  }
}

/**
 * Only the container's id is spelled differently here: `container_id` on the wire, `containerId`
 * in the tool's input.
 */
export const codeInterpreterCallItem = z.object({
  type: z.literal("code_interpreter_call"),
  id: z.string(),
  code,
  container_id: z.string(),
  outputs,
})
