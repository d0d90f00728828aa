// What a tool answered, in two forms: the value the model is given, and the output the tool itself produced.
import { ToolContent } from "@zodezidez/schema/llm"
import { Formatter, Schema } from "effect"
import { withOperations } from "../utils/operations.ts"
import { isRecord } from "../utils/record.ts"

const toolResultValue = Schema.Union([
  Schema.Struct({ type: Schema.tag("json"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("text"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("error"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("content"), value: Schema.Array(ToolContent) }),
]).annotate({ identifier: "LLM.ToolResult" })
export type ToolResultValue = typeof toolResultValue.Type

const types: ReadonlyArray<unknown> = ["text", "json", "error", "content"] satisfies Array<ToolResultValue["type"]>
const isToolResultValue = (value: unknown): value is ToolResultValue =>
  isRecord(value) && types.includes(value.type) && "value" in value

export const ToolResultValue = withOperations(toolResultValue, {
  is: isToolResultValue,
  /** Wraps a bare value; one that is a result already stays as it is, whatever the type. */
  make: (value: unknown, type: ToolResultValue["type"] = "json"): ToolResultValue => {
    if (isToolResultValue(value)) return value
    return type === "content" ? { type, value: Array.isArray(value) ? value : [] } : { type, value }
  },
})

/** A string stays as it is; anything else becomes JSON, or a readable form where it has none. */
export const toolResultText = (value: unknown): string => {
  if (typeof value === "string") return value
  try {
    return JSON.stringify(value) ?? Formatter.format(value)
  } catch {
    return Formatter.format(value)
  }
}

const toolOutput = Schema.Struct({
  structured: Schema.Unknown,
  /** What the model is shown; when empty, it is shown `structured`. */
  content: Schema.Array(ToolContent),
}).annotate({ identifier: "LLM.ToolOutput" })
export type ToolOutput = typeof toolOutput.Type

export const ToolOutput = withOperations(toolOutput, {
  make: (structured: unknown, content: ReadonlyArray<ToolContent> = []): ToolOutput => ({ structured, content }),

  fromResultValue: (result: ToolResultValue): ToolOutput | undefined => {
    switch (result.type) {
      case "json":
        return ToolOutput.make(result.value)
      case "text":
        return ToolOutput.make({}, [{ type: "text", text: toolResultText(result.value) }])
      case "content":
        return ToolOutput.make({}, result.value)
      case "error":
        return undefined
    }
  },

  toResultValue: ({ structured, content }: ToolOutput): ToolResultValue => {
    const [first] = content
    if (!first) return { type: "json", value: structured }
    if (content.length === 1 && first.type === "text") return { type: "text", value: first.text }
    return { type: "content", value: content }
  },
})
