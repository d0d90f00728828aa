// Finding the prompt and the answer of a turn in a message list, and cutting the list at one.
import type { PresentedMessage } from "../presented-message.ts"
import { hasVisibleContent, sameUserContent } from "./content.ts"

type Messages = readonly PresentedMessage[]

export const isUser = (message: PresentedMessage) => message.role === "user"
export const isAssistant = (message: PresentedMessage) => message.role === "assistant"

/** The model has said all it had to say. A step that ends with a tool call was to be followed by another. */
export const isFinalAnswer = (message: PresentedMessage) =>
  isAssistant(message) && message.completed === true && !message.failed && message.blocks.at(-1)?.type !== "tool"

/** Whether a turn has ended well. A prompt that was stopped at once leaves the answer of the turn before it. */
export const endsWithFinalAnswer = (messages: Messages) => messages.slice(-1).some(isFinalAnswer)

/** The server's copy of `local`: by id, else one that is still blank or says the same. Without `local`, the last. */
export function findTurnUserMessage(messages: Messages, local?: PresentedMessage) {
  const prompts = messages.filter(isUser)
  if (!local) return prompts.at(-1)
  return (
    prompts.find((message) => message.id === local.id) ??
    prompts.findLast((message) => !hasVisibleContent(message) || sameUserContent(message, local))
  )
}

export function findTurnAssistantMessage(messages: Messages, local?: PresentedMessage) {
  const prompt = findTurnUserMessage(messages, local)
  if (!prompt) return local ? undefined : messages.findLast(isAssistant)
  return messages.slice(messages.findLastIndex(({ id }) => id === prompt.id) + 1).findLast(isAssistant)
}

/** The reverted message and all after it are hidden. A prompt that was never sent is part of no turn, and stays. */
export function truncateAtRevert(messages: PresentedMessage[], revertMessageID: string) {
  const index = messages.findIndex(({ id }) => id === revertMessageID)
  return index < 0 ? messages : messages.filter(({ unsent }, position) => position < index || unsent)
}

/** The child sessions that task tools started in that message and the later ones. */
export function subtaskSessionsFrom(messages: Messages, messageID: string) {
  const index = messages.findIndex(({ id }) => id === messageID)
  if (index < 0) return []
  const blocks = messages.slice(index).flatMap((message) => message.blocks)
  return [
    ...new Set(blocks.flatMap((block) => (block.type === "tool" && block.subtask ? block.subtask.sessionID : []))),
  ]
}
