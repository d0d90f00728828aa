// Edits of the open chat's presented list that replace one message and leave the others the same objects.
import { dropBlankTextBlocks, withBlocks } from "../messages/content.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"

export interface MessageList {
  messages: PresentedMessage[]
  /** Sets `messages`, and leaves the drawing to the next frame. */
  replaceQuietly?(messages: PresentedMessage[]): void
}

/** From the end, where the streaming message is: a delta costs the same in a long chat as in a short one. */
export const findMessage = (list: MessageList, id: string) => list.messages.findLast((message) => message.id === id)

export function appendMessage(list: MessageList, message: PresentedMessage) {
  list.messages = [...list.messages, message]
}

/** Answers whether the list holds the message. */
export function updateMessage(list: MessageList, id: string, change: (message: PresentedMessage) => PresentedMessage) {
  const { messages } = list
  const index = messages.findLastIndex((message) => message.id === id)
  const message = messages[index]
  if (!message) return false
  const changed = change(message)
  if (changed !== message) list.messages = messages.with(index, changed)
  return true
}

/** For a streamed block that shows already and has only grown. False for any other. */
export function growBlock(list: MessageList, id: string, block: PresentedBlock) {
  const { messages } = list
  const index = messages.findLastIndex((message) => message.id === id)
  const message = messages[index]
  if (!list.replaceQuietly || !message?.blocks.some((shown) => shown.id === block.id)) return false
  list.replaceQuietly(messages.with(index, upsertBlock(message, block)))
  return true
}

export function upsertBlock(message: PresentedMessage, block: PresentedBlock): PresentedMessage {
  const index = message.blocks.findIndex(({ id }) => id === block.id)
  const blocks = index < 0 ? [...message.blocks, block] : message.blocks.with(index, block)
  const changed = withBlocks(message, dropBlankTextBlocks(blocks))
  return message.pending && message.time === undefined ? { ...changed, time: Date.now() } : changed
}
