// What the Responses endpoint sends. A whole answer is checked in full. Of a stream's event only the type is, because
// the service adds kinds and shapes of events over time: their reader takes what it finds.
import { z } from "zod"
import { codeInterpreterCallItem } from "./tool/code-interpreter.ts"
import { fileSearchCallItem } from "./tool/file-search.ts"
import { imageGenerationCallItem } from "./tool/image-generation.ts"
import { localShellCallItem } from "./tool/local-shell.ts"
import { webSearchCallItem } from "./tool/web-search.ts"

const id = z.string()
/**
 * Accepts null as well as a missing field, as `count` does, so readers have to handle both.
 */
const text = z.string().nullish()
const count = z.number().nullish()

/**
 * The chosen token and its alternatives have the same two fields; a plain object lets the first
 * spread them beside `top_logprobs`.
 */
const likelihood = { token: z.string(), logprob: z.number() }
const logprobs = z.array(z.object({ ...likelihood, top_logprobs: z.array(z.object(likelihood)) }))

/**
 * For a container citation only the type survives parsing, since a plain object schema strips the
 * keys it doesn't name.
 */
const annotation = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("url_citation"),
    start_index: z.number(),
    end_index: z.number(),
    url: z.string(),
    title: z.string(),
  }),
  z.object({
    type: z.literal("file_citation"),
    file_id: id,
    filename: text,
    index: count,
    start_index: count,
    end_index: count,
    quote: text,
  }),
  z.object({ type: z.literal("container_file_citation") }),
])

const outputText = z.object({
  type: z.literal("output_text"),
  text: z.string(),
  logprobs: logprobs.nullish(),
  annotations: z.array(annotation),
})

/**
 * The `type` field selects the one schema that an item is checked against. An item of a type not
 * listed here fails, and with it the whole answer that holds it. A tool's new item must therefore
 * be added here before an answer with it can be read.
 */
export const itemSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("message"), role: z.literal("assistant"), id, content: z.array(outputText) }),
  z.object({ type: z.literal("function_call"), call_id: id, name: z.string(), arguments: z.string(), id }),
  z.object({
    type: z.literal("reasoning"),
    id,
    encrypted_content: text,
    summary: z.array(z.object({ type: z.literal("summary_text"), text: z.string() })),
  }),
  z.object({ type: z.literal("computer_call"), id, status: text }),
  codeInterpreterCallItem,
  fileSearchCallItem,
  imageGenerationCallItem,
  localShellCallItem,
  webSearchCallItem,
])

/**
 * The token totals are required, while their details may be null or missing. An answer can carry
 * an error or a reason for being incomplete and still pass, so passing this check doesn't mean
 * that the model finished.
 */
export const answerSchema = z.object({
  id,
  created_at: z.number(),
  model: z.string(),
  error: z.object({ code: z.string(), message: z.string() }).nullish(),
  output: z.array(itemSchema),
  service_tier: text,
  incomplete_details: z.object({ reason: z.string() }).nullish(),
  usage: z.object({
    input_tokens: z.number(),
    input_tokens_details: z.object({ cached_tokens: count }).nullish(),
    output_tokens: z.number(),
    output_tokens_details: z.object({ reasoning_tokens: count }).nullish(),
  }),
})

export type Answer = z.infer<typeof answerSchema>
export type Item = z.infer<typeof itemSchema>
/**
 * Narrows the union by its tag: `ItemOf<"message">` is the assistant's message alone.
 */
export type ItemOf<Type> = Extract<Item, { type: Type }>
export type Annotation = z.infer<typeof annotation>
export type Logprobs = z.infer<typeof logprobs>

type Shaped<Type, Fields> = { type: Type } & Fields

/**
 * Describes the events that readers handle; apart from `type`, nothing here is verified at run
 * time. The template strings expand to one type per word, such as "response.created" and
 * "response.failed", with the same fields for each.
 */
export type Event =
  | Shaped<`response.${"created" | "completed" | "incomplete" | "failed"}`, { response?: Partial<Answer> }>
  | Shaped<`response.output_item.${"added" | "done"}`, { output_index: number; item?: Item }>
  | Shaped<"response.output_text.delta", { item_id: string; delta?: string; logprobs?: Logprobs | null }>
  | Shaped<"response.output_text.annotation.added", { annotation?: Annotation }>
  | Shaped<"response.reasoning_summary_part.added", { summary_index: number }>
  | Shaped<"response.reasoning_summary_text.delta", { summary_index: number; delta?: string }>
  | ToolEvent
  | { type: "error" }

/**
 * Deltas of arguments and code name their call by its place in the output, whereas a partial image
 * names it by the item's id.
 */
export type ToolEvent =
  | Shaped<"response.function_call_arguments.delta", { output_index: number; delta?: string }>
  | Shaped<"response.code_interpreter_call_code.delta", { output_index: number; delta?: string }>
  | Shaped<"response.code_interpreter_call_code.done", { output_index: number; code: string }>
  | Shaped<"response.image_generation_call.partial_image", { item_id: string; partial_image_b64: string }>

/**
 * The loose object keeps the keys it doesn't know, so an event arrives with all its fields. The
 * cast is a promise to the compiler only: an event with an unlisted type passes, and a field
 * declared as required may be missing.
 */
export const eventSchema = z.looseObject({ type: z.string() }) as z.ZodType<Event>
