// Turns a prompt into the input items of a Responses request. When the service stores the conversation, what it made
// itself is named by reference; otherwise it is sent again, or left out with a warning.
import type {
  LanguageModelV3FilePart,
  LanguageModelV3Message,
  LanguageModelV3Prompt,
  LanguageModelV3ReasoningPart,
  LanguageModelV3ToolCallPart,
  LanguageModelV3ToolResultPart,
  SharedV3Warning,
} from "@ai-sdk/provider"
import { parseProviderOptions } from "@ai-sdk/provider-utils"
import { z } from "zod"
import { dataUrl, getOpenAIMetadata, outputText, unsupportedFile } from "../prompt.ts"
import type { SystemMessageMode } from "./model-config.ts"
import { localShellOutputSchema, toWireAction } from "./tool/local-shell.ts"

/**
 * Accepts null as well as a missing value, because `reasoningTag` writes null where there was no
 * encrypted content.
 */
export const openaiResponsesReasoningProviderOptionsSchema = z.object({
  itemId: z.string().nullish(),
  reasoningEncryptedContent: z.string().nullish(),
})

interface Settings {
  readonly systemMessageMode: SystemMessageMode
  readonly fileIdPrefixes?: ReadonlyArray<string> | undefined
  readonly store: boolean
  readonly hasLocalShellTool?: boolean
}

/**
 * The settings plus the state of one conversion. The handlers for each role return nothing useful;
 * they work through `add` and `warn`, so the order of their calls is the order of the input.
 */
interface Conversion extends Settings {
  readonly add: (item: object) => void
  readonly warn: (message: string) => void
  /**
   * Lives for the whole prompt, so an approval repeated in a later message is still recognised.
   */
  readonly answeredApprovals: Set<string>
}

type Parts<Role> = Extract<LanguageModelV3Message, { role: Role }>["content"]
type Summary = Array<{ type: "summary_text"; text: string }>

/**
 * Walks the messages in order and gives the input items with the warnings met on the way. A file
 * of an unsupported type rejects the whole conversion.
 */
export const convertToOpenAIResponsesInput = async (given: Settings & { readonly prompt: LanguageModelV3Prompt }) => {
  const input: Array<object> = []
  const warnings: Array<SharedV3Warning> = []
  const to: Conversion = {
    ...given,
    add: (item) => input.push(item),
    warn: (message) => warnings.push({ type: "other", message }),
    answeredApprovals: new Set(),
  }
  for (const { role, content } of given.prompt) {
    if (role === "system") system(content, to)
    if (role === "user") user(content, to)
    // Must be awaited before the next message, or items of later messages could get in ahead of
    // this one's.
    if (role === "assistant") await assistant(content, to)
    if (role === "tool") tool(content, to)
  }
  return { input, warnings }
}

const reference = (id: string) => ({ type: "item_reference", id })

const system = (content: string, to: Conversion) => {
  // Dropping the text is reported, so the caller can tell that the instructions never reached the
  // model.
  if (to.systemMessageMode === "remove") to.warn("system messages are removed for this model")
  else to.add({ role: to.systemMessageMode, content })
}

const user = (parts: Parts<"user">, to: Conversion) => {
  const content = parts.map((part, index) =>
    part.type === "text" ? { type: "input_text", text: part.text } : file(part, index, to),
  )
  to.add({ role: "user", content })
}

/**
 * `index` counts all parts of the message, not just files: an unnamed PDF after two other parts is
 * "part-2.pdf".
 */
const file = (part: LanguageModelV3FilePart, index: number, { fileIdPrefixes = [] }: Settings) => {
  const { mediaType, data, filename = `part-${index}.pdf` } = part
  // A URL is never an upload, and without prefixes no text is either, so it is then taken as
  // base64.
  const isUpload = typeof data === "string" && fileIdPrefixes.some((prefix) => data.startsWith(prefix))
  if (mediaType.startsWith("image/")) {
    const detail = getOpenAIMetadata(part).imageDetail
    if (isUpload) return { type: "input_image", file_id: data, detail }
    return { type: "input_image", image_url: data instanceof URL ? data.href : dataUrl(mediaType, data), detail }
  }
  if (mediaType !== "application/pdf") throw unsupportedFile(mediaType)
  if (data instanceof URL) return { type: "input_file", file_url: data.href }
  if (isUpload) return { type: "input_file", file_id: data }
  return { type: "input_file", filename, file_data: dataUrl(mediaType, data) }
}

const assistant = async (parts: Parts<"assistant">, to: Conversion) => {
  // Made for each message, so reasoning with the same id in a later message begins a new item.
  const summaries = new Map<string, Summary>()
  for (const part of parts) {
    switch (part.type) {
      case "text":
        // Each text becomes a message of its own, since the id belongs to one item and couldn't be
        // kept in a merged one.
        to.add({ role: "assistant", content: [{ type: "output_text", text: part.text }], id: itemId(part) })
        break
      case "tool-call":
        // A call that the provider ran is left out here; with storage, the reference added for its
        // result stands for it.
        if (!part.providerExecuted) to.add(toolCall(part, to))
        break
      case "tool-result":
        // For a hosted tool the call's id also serves as the id of the stored item.
        if (to.store) to.add(reference(part.toolCallId))
        else to.warn(`Results for OpenAI tool ${part.toolName} are not sent to the API when store is false`)
        break
      case "reasoning":
        await reasoning(part, summaries, to)
        break
    }
  }
}

/**
 * Turns null into undefined, which JSON leaves out of the request.
 */
const itemId = (part: Parts<"assistant">[number]) => getOpenAIMetadata(part).itemId ?? undefined

const isLocalShell = (part: { readonly toolName: string }, { hasLocalShellTool }: Settings) =>
  hasLocalShellTool && part.toolName === "local_shell"

const toolCall = (part: LanguageModelV3ToolCallPart, settings: Settings) => {
  const { toolCallId: call_id, toolName: name, input } = part
  const id = itemId(part)
  // Both the call and its result ask `isLocalShell`, so that the two items match in kind.
  if (isLocalShell(part, settings)) return { type: "local_shell_call", call_id, id, action: toWireAction(input) }
  return { type: "function_call", call_id, name, arguments: JSON.stringify(input), id }
}

/** The parts of one reasoning item become that item again; `summaries` has the items that their message has begun. */
const reasoning = async (part: LanguageModelV3ReasoningPart, summaries: Map<string, Summary>, to: Conversion) => {
  const skip = (why: string) => to.warn(`${why}. Skipping reasoning part: ${JSON.stringify(part)}.`)
  const options = await parseProviderOptions({
    provider: "copilot",
    providerOptions: part.providerOptions,
    schema: openaiResponsesReasoningProviderOptionsSchema,
  })
  // Without an item id there is nothing to refer to or rebuild, so reasoning from another provider
  // is skipped with a warning.
  if (!options?.itemId) return skip("Non-OpenAI reasoning parts are not supported")

  const { itemId: id, reasoningEncryptedContent: encrypted_content } = options
  const summary: Summary = part.text ? [{ type: "summary_text", text: part.text }] : []
  const begun = summaries.get(id)
  if (!begun) {
    // The map and the item below share this one array. Copying it in either place would lose the
    // later parts of the summary.
    summaries.set(id, summary)
    // The first part settles the item: its encrypted content is the one sent, and its place in the
    // input is kept. An empty first text gives an empty summary, which still carries the encrypted
    // content.
    return to.add(to.store ? reference(id) : { type: "reasoning", id, encrypted_content, summary })
  }
  // The reference already covers the whole item, so further parts add nothing and need no warning.
  if (to.store) return
  if (!part.text) return skip("Cannot append empty reasoning part to existing reasoning sequence")
  // Extends the item already in the input: after "One", the part "Two" makes its summary two texts
  // long.
  begun.push(...summary)
}

const tool = (parts: Parts<"tool">, to: Conversion) => {
  for (const part of parts) {
    if (part.type === "tool-result") toolResult(part, to)
    else if (!to.answeredApprovals.has(part.approvalId)) {
      // Marked before anything is added, so a second response with the same id sends neither the
      // reference nor the answer again.
      to.answeredApprovals.add(part.approvalId)
      if (to.store) to.add(reference(part.approvalId))
      to.add({ type: "mcp_approval_response", approval_request_id: part.approvalId, approve: part.approved })
    }
  }
}

const toolResult = (part: LanguageModelV3ToolResultPart, to: Conversion) => {
  const { toolCallId: call_id, output } = part
  // Such a denial travels as the answer to its approval.
  if (output.type === "execution-denied" && getOpenAIMetadata(output).approvalId) return
  // The spread puts the fields of the parsed output beside `call_id`, so { output: "a" } becomes
  // `output: "a"` on the item.
  if (output.type === "json" && isLocalShell(part, to)) {
    return to.add({ type: "local_shell_call_output", call_id, ...localShellOutputSchema.parse(output.value) })
  }
  to.add({ type: "function_call_output", call_id, output: outputText(output) })
}
