// The calls and results that the tool items of an answer stand for, whether it came whole or as a stream.
import type { JSONObject, LanguageModelV3ToolCall, LanguageModelV3ToolResult } from "@ai-sdk/provider"
import { toFileSearchResult } from "./tool/file-search.ts"
import { fromWireAction } from "./tool/local-shell.ts"
import type { Item } from "./wire.ts"

/** A call that the service runs itself. */
export const hostedCall = (toolCallId: string, toolName: string, input: string): LanguageModelV3ToolCall => ({
  type: "tool-call",
  toolCallId,
  toolName,
  input,
  providerExecuted: true,
})

/**
 * The result takes the id and the name of its call, which is how the two belong together. The cast
 * is for the type checker and changes nothing at run time.
 */
export const hostedResult = (toolCallId: string, toolName: string, result: object): LanguageModelV3ToolResult => ({
  type: "tool-result",
  toolCallId,
  toolName,
  result: result as JSONObject,
})

/**
 * Two ids are in play: the call goes by `call_id`, while the item's own id travels in the
 * metadata. Without `providerExecuted`, the call is left to the caller to run.
 */
const callerCall = (
  item: { id: string; call_id: string },
  toolName: string,
  input: string,
): LanguageModelV3ToolCall => ({
  type: "tool-call",
  toolCallId: item.call_id,
  toolName,
  input,
  providerMetadata: { copilot: { itemId: item.id } },
})

/**
 * Used for whole and streamed answers alike, so both give the same call for an item. Items that
 * aren't tool calls, such as messages, give `undefined`.
 */
export const toolCall = (item: Item, webSearchToolName: string) => {
  switch (item.type) {
    case "function_call":
      return callerCall(item, item.name, item.arguments)
    case "local_shell_call":
      return callerCall(item, "local_shell", JSON.stringify({ action: fromWireAction(item.action) }))
    case "web_search_call":
      // Goes by the name under which the caller offered the tool, since the item tells only its
      // type. The action is written out as JSON because the input of a call is a string.
      return hostedCall(item.id, webSearchToolName, JSON.stringify({ action: item.action }))
    // `ToolStream` builds this call itself when the code ends, with the same keys in the same
    // order. A change here has to be made there too, or the two inputs differ.
    case "code_interpreter_call":
      return hostedCall(
        item.id,
        "code_interpreter",
        JSON.stringify({ code: item.code, containerId: item.container_id }),
      )
    // The input is an empty object, because the queries are handed over with the result.
    case "file_search_call":
      return hostedCall(item.id, "file_search", "{}")
    case "image_generation_call":
      return hostedCall(item.id, "image_generation", "{}")
    case "computer_call":
      // An empty string and not "{}", so this input can't be parsed as JSON.
      return hostedCall(item.id, "computer_use", "")
    default:
      return undefined
  }
}

/** Nothing for the calls that the caller runs. */
export const toolResult = (item: Item, webSearchToolName: string) => {
  // Each case uses the same id and tool name as its counterpart in `toolCall`. If one of them
  // changes alone, the result no longer matches its call.
  switch (item.type) {
    case "web_search_call":
      return hostedResult(item.id, webSearchToolName, { status: item.status })
    case "code_interpreter_call":
      return hostedResult(item.id, "code_interpreter", { outputs: item.outputs })
    case "file_search_call":
      return hostedResult(item.id, "file_search", toFileSearchResult(item))
    case "image_generation_call":
      return hostedResult(item.id, "image_generation", { result: item.result })
    case "computer_call":
      return hostedResult(item.id, "computer_use", {
        type: "computer_use_tool_result",
        status: item.status || "completed",
      })
    default:
      return undefined
  }
}
