// What each event of a step makes of the step's assistant message. An event that doesn't fit changes nothing.
import type * as SessionEvent from "@zodezidez/schema/session-event"
import type { FileChange } from "@zodezidez/schema/session-message"
import type { Assistant, Item, Tool } from "./stored.ts"

/**
 * Folds one event of a step into its assistant message without changing the message passed in:
 * `apply` gives a new one, or the same one when nothing fits. Text, reasoning and tool calls are
 * items of `content`; a started event appends an item, and later events find it by type and id. A
 * tool goes from pending to running and ends as completed or error. Input, progress, success and
 * failure that find it in an unsuitable state leave the tool as it is.
 */
export type StepEvent = Exclude<
  Extract<SessionEvent.All, { readonly data: { readonly assistantMessageID: string } }>,
  { readonly type: "session.next.step.started" | "session.next.tool.input.delta" }
>

type Provider = (typeof SessionEvent.Tool.Called.Type)["data"]["provider"]

/**
 * Doesn't look for an item with the same id. If there are two, `change` reaches the later one.
 */
const add = (message: Assistant, item: Item): Assistant => ({ ...message, content: [...message.content, item] })

/** Changes the latest item of a type with an id. */
const change = <Type extends Item["type"]>(
  message: Assistant,
  type: Type,
  id: string,
  changed: (item: Extract<Item, { readonly type: Type }>) => Item,
): Assistant => {
  const index = message.content.findLastIndex((item) => item.type === type && item.id === id)
  // No such item: the same object comes back.
  if (index < 0) return message
  const item = message.content[index] as Extract<Item, { readonly type: Type }>
  return { ...message, content: message.content.with(index, changed(item)) }
}

/**
 * Closes a tool call. `executed` stays true once it was: a call told with true and a result told
 * with false give true. The metadata of the call is kept beside that of the result, so neither
 * overwrites the other.
 */
const settle = (tool: Tool, state: Tool["state"], { executed, metadata }: Provider, completed: number): Tool => ({
  ...tool,
  provider: {
    executed: executed || tool.provider?.executed === true,
    metadata: tool.provider?.metadata,
    resultMetadata: metadata,
  },
  state,
  time: { ...tool.time, completed },
})

/** A change of files takes the place of what was told of it before. */
const withFileChange = (message: Assistant, change: FileChange | undefined): Assistant => {
  if (!change) return message
  // The index is the key. With changes 0 and 2 stored, another change 2 replaces the old one,
  // while a change 1 is added and sorted in between.
  const others = message.snapshot?.changes?.filter(({ index }) => index !== change.index) ?? []
  const changes = [...others, change].sort((a, b) => a.index - b.index)
  return { ...message, snapshot: { ...message.snapshot, changes } }
}

export const apply = (message: Assistant, { type, data }: StepEvent, now: number): Assistant => {
  switch (type) {
    case "session.next.step.ended": {
      const { finish, cost, tokens, snapshot: end, files } = data
      // Spreading the old snapshot keeps the file changes gathered during the step. With neither
      // an end nor files, the snapshot stays untouched.
      const snapshot = end || files ? { ...message.snapshot, end, files } : message.snapshot
      return { ...message, finish, cost, tokens, snapshot, time: { ...message.time, completed: now } }
    }
    case "session.next.step.failed":
      // Only the outcome and the completion time are set. Content so far stays, including tools
      // that have not settled.
      return { ...message, finish: "error", error: data.error, time: { ...message.time, completed: now } }

    case "session.next.text.started":
      return add(message, { type: "text", id: data.textID, text: "" })
    case "session.next.text.delta":
      return change(message, "text", data.textID, (item) => ({ ...item, text: item.text + data.delta }))
    case "session.next.text.ended":
      // The final text replaces the sum of the deltas: after "Hel" and "lo", an end with "Hello!"
      // leaves "Hello!".
      return change(message, "text", data.textID, (item) => ({ ...item, text: data.text }))

    case "session.next.reasoning.started": {
      const { reasoningID: id, providerMetadata } = data
      return add(message, { type: "reasoning", id, text: "", providerMetadata, time: { created: now } })
    }
    case "session.next.reasoning.delta":
      return change(message, "reasoning", data.reasoningID, (item) => ({ ...item, text: item.text + data.delta }))
    case "session.next.reasoning.ended":
      return change(message, "reasoning", data.reasoningID, (item) => ({
        ...item,
        text: data.text,
        providerMetadata: data.providerMetadata ?? item.providerMetadata,
        time: { created: item.time?.created ?? now, completed: now },
      }))

    case "session.next.tool.input.started": {
      const { callID: id, name } = data
      return add(message, { type: "tool", id, name, state: { status: "pending", input: "" }, time: { created: now } })
    }
    case "session.next.tool.input.ended":
      // Once the tool is called, its state holds the input of the call, which a late text must not
      // overwrite.
      return change(message, "tool", data.callID, (tool) =>
        tool.state.status === "pending" ? { ...tool, state: { status: "pending", input: data.text } } : tool,
      )
    case "session.next.tool.called":
      // The input text of the pending state gives way to the call's input, and the output starts
      // empty for progress to fill.
      return change(message, "tool", data.callID, (tool) => ({
        ...tool,
        provider: data.provider,
        state: { status: "running", input: data.input, structured: {}, content: [] },
        time: { ...tool.time, ran: now },
      }))
    case "session.next.tool.progress":
      // The file change is recorded before the tool's state is looked at. A change told after the
      // tool has settled therefore still reaches the snapshot, while the settled output stays as
      // it is.
      return change(withFileChange(message, data.change), "tool", data.callID, (tool) => {
        if (tool.state.status !== "running") return tool
        return { ...tool, state: { ...tool.state, structured: data.structured, content: data.content } }
      })
    case "session.next.tool.success":
      return change(message, "tool", data.callID, (tool) => {
        if (tool.state.status !== "running") return tool
        const { structured, content, outputPaths = [], result, provider } = data
        const output = { structured, content, outputPaths, result }
        // The input comes from the running state, since the success event is not read for it.
        return settle(tool, { status: "completed", input: tool.state.input, ...output }, provider, now)
      })
    case "session.next.tool.failed":
      return change(message, "tool", data.callID, (tool) => {
        const { state } = tool
        if (state.status !== "pending" && state.status !== "running") return tool
        // A tool can fail before it is called. Its input is then still text, so an empty object
        // takes its place; a running tool keeps its input and the output so far.
        const soFar = state.status === "running" ? state : { input: {}, structured: {}, content: [] }
        return settle(tool, { ...soFar, status: "error", error: data.error, result: data.result }, data.provider, now)
      })
  }
}
