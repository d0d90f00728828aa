// The tools of a Responses request: the caller's functions, and the hosted tools that it names by their ids.
import type { LanguageModelV3CallOptions, SharedV3Warning } from "@ai-sdk/provider"
import { codeInterpreterRecord } from "./tool/code-interpreter.ts"
import { fileSearchRecord } from "./tool/file-search.ts"
import { imageGenerationRecord } from "./tool/image-generation.ts"
import { webSearchRecord } from "./tool/web-search.ts"
import { webSearchPreviewRecord } from "./tool/web-search-preview.ts"

/** Each fails on arguments that its tool doesn't take. */
const HOSTED = new Map<string, (args: unknown) => object>([
  ["openai.code_interpreter", codeInterpreterRecord],
  ["openai.file_search", fileSearchRecord],
  ["openai.image_generation", imageGenerationRecord],
  ["openai.local_shell", () => ({ type: "local_shell" })],
  ["openai.web_search", webSearchRecord],
  ["openai.web_search_preview", webSearchPreviewRecord],
])

/**
 * Names that a tool choice sends as a type of their own; other names are taken for functions.
 */
const CHOSEN_BY_TYPE = ["code_interpreter", "file_search", "image_generation", "web_search_preview", "web_search"]

type Choice = LanguageModelV3CallOptions["toolChoice"]

/**
 * Converts tools and choice together, and returns warnings instead of failing on a tool type it
 * doesn't know.
 */
export const prepareResponsesTools = (call: {
  readonly tools: LanguageModelV3CallOptions["tools"]
  readonly toolChoice: Choice
  readonly strictJsonSchema: boolean
}) => {
  const toolWarnings: Array<SharedV3Warning> = []
  // An empty list is treated like a missing one. The choice is dropped with it, as there is
  // nothing left to choose from.
  if (!call.tools?.length) return { tools: undefined, toolChoice: undefined, toolWarnings }

  const tools = call.tools.flatMap((tool) => {
    if (tool.type === "provider") return HOSTED.get(tool.id)?.(tool.args) ?? []
    if (tool.type === "function") {
      const { type, name, description, inputSchema } = tool
      // `strict` comes from the call, so it is the same for all functions of a request.
      return { type, name, description, parameters: inputSchema, strict: call.strictJsonSchema }
    }
    toolWarnings.push({ type: "unsupported", feature: "tool type" })
    return []
  })
  return { tools, toolChoice: choice(call.toolChoice), toolWarnings }
}

/**
 * Modes such as "auto" become plain text, and no choice stays undefined. A chosen tool becomes an
 * object: "web_search" gives { type: "web_search" }, while "read" gives { type: "function", name:
 * "read" }.
 */
const choice = (chosen: Choice) => {
  if (chosen?.type !== "tool") return chosen?.type
  const name = chosen.toolName
  return CHOSEN_BY_TYPE.includes(name) ? { type: name } : { type: "function", name }
}
