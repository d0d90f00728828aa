// The events of Copilot's two kinds of streams.
export const chunk = (delta: object, finish_reason: string | null = null) => ({
  id: "chat_1",
  created: 2,
  model: "gpt-5",
  choices: [{ index: 0, delta, finish_reason }],
})

/**
 * Pieces of one call share its index. Usually the first has the id and name and later ones only
 * more input; arguments left out disappear when the event becomes JSON.
 */
export const callChunk = (index: number, input?: string, id?: string, name?: string) =>
  chunk({ tool_calls: [{ index, id, function: { name, arguments: input } }] })

/**
 * `answer` spreads this response too, so a stream and a whole answer have the same id, time and
 * model.
 */
export const created = { type: "response.created", response: { id: "resp_1", created_at: 2, model: "gpt-5" } }

export const added = (item: object, output_index = 0) => ({ type: "response.output_item.added", output_index, item })
export const done = (item: object, output_index = 0) => ({ type: "response.output_item.done", output_index, item })

export const textDelta = (item_id: string, delta: string) => ({ type: "response.output_text.delta", item_id, delta })

/**
 * The details are parts of the totals: 30 of the 100 input tokens are cached, which leaves 70
 * uncached.
 */
export const usage = {
  input_tokens: 100,
  input_tokens_details: { cached_tokens: 30 },
  output_tokens: 20,
  output_tokens_details: { reasoning_tokens: 5 },
}

/**
 * The given fields are spread last, so a test can replace the usage as well as add to it.
 */
export const completed = (response: object = {}) => ({ type: "response.completed", response: { usage, ...response } })

/**
 * The arguments are JSON text, not an object, as on the wire.
 */
export const functionCall = { type: "function_call", id: "fc_1", call_id: "call_1", name: "read", arguments: '{"a":1}' }

/** A whole answer of the Responses API. */
export const answer = (output: ReadonlyArray<object>, fields: object = {}) => ({
  ...created.response,
  error: null,
  incomplete_details: null,
  output,
  usage,
  ...fields,
})
