// Answers in a form that the user has asked for: the model gives them as the input of a tool made for that.
import type { Tool } from "ai"

export const STRUCTURED_OUTPUT_TOOL = "StructuredOutput"

const STRUCTURED_OUTPUT_DESCRIPTION = `Use this tool to return your final response in the requested structured format.

IMPORTANT:
- Call this tool exactly once, at the end of your response
- The input must be valid JSON that matches the required schema
- Complete all research and tool calls before you call this tool
- This tool gives your final answer: no further actions are taken after it`

export const STRUCTURED_OUTPUT_SYSTEM_PROMPT =
  "IMPORTANT: The user has requested structured output. You MUST use the StructuredOutput tool for your final response. Do NOT answer with plain text: call the StructuredOutput tool with your answer formatted according to the schema."

export const createStructuredOutputTool = async (options: {
  readonly schema: Readonly<Record<string, unknown>>
  /** Gets the answer as the model gave it. */
  readonly onSuccess: (answer: unknown) => void
}): Promise<Tool> => {
  const { jsonSchema, tool } = await import("ai")
  const { $schema: _, ...schema } = options.schema
  return tool({
    description: STRUCTURED_OUTPUT_DESCRIPTION,
    inputSchema: jsonSchema(schema),
    execute: async (answer: unknown) => {
      options.onSuccess(answer)
      return {
        output: "Structured output captured successfully.",
        title: "Structured Output",
        metadata: { valid: true },
      }
    },
    toModelOutput: ({ output }) => ({ type: "text", value: output.output }),
  })
}
