// What is read of a Responses stream event. Null stands for absent throughout: the API writes it for many a field.
import { Schema } from "effect"
import { optionalNull } from "../shared.ts"

const { Struct } = Schema
const text = optionalNull(Schema.String)
const count = optionalNull(Schema.Number)
const json = Schema.optional(Schema.Unknown)

export const Usage = Struct({
  input_tokens: count,
  input_tokens_details: optionalNull(Struct({ cached_tokens: count })),
  output_tokens: count,
  output_tokens_details: optionalNull(Struct({ reasoning_tokens: count })),
  total_tokens: count,
})
export type Usage = typeof Usage.Type

export const Item = Struct({
  type: Schema.String,
  id: text,
  call_id: text,
  name: text,
  arguments: text,
  status: text,
  code: text,
  container_id: text,
  server_label: text,
  action: json,
  queries: json,
  results: json,
  outputs: json,
  output: json,
  error: json,
  encrypted_content: text,
})
export type Item = typeof Item.Type

const failure = { code: text, message: text, param: text }

export const OpenAIResponsesEvent = Struct({
  type: Schema.String,
  delta: text,
  item_id: text,
  summary_index: Schema.optional(Schema.Number),
  item: Schema.optional(Item),
  response: Schema.optional(
    Struct({
      id: text,
      service_tier: text,
      incomplete_details: optionalNull(Struct({ reason: text })),
      usage: optionalNull(Usage),
      error: optionalNull(Struct(failure)),
    }),
  ),
  ...failure,
  /** Where an "error" event may hold its code and message instead. */
  error: json,
})
export type OpenAIResponsesEvent = typeof OpenAIResponsesEvent.Type
