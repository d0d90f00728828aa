// Keeping objects the same while their content is: the transcript redraws by object, not by value.
import type { PresentedMessage } from "../presented-message.ts"

type Messages = readonly PresentedMessage[]

export const sameItems = <Item>(left: readonly Item[], right: readonly Item[]) =>
  left.length === right.length && left.every((item, index) => item === right[index])

/** `map`, but the very same list when no item changed. */
export function mapChanged<Item>(items: Item[], change: (item: Item) => Item): Item[] {
  const changed = items.map(change)
  return sameItems(items, changed) ? items : changed
}

export const messagesDiffer = (left: Messages, right: Messages) =>
  !sameValue(left.map(shownFields), right.map(shownFields))

const shownFields = ({ id, role, text, blocks }: PresentedMessage) => ({ id, role, text, blocks })

/** `next`, with every message and block that `current` holds with equal content taken from `current`. */
export function reuseUnchanged(current: Messages, next: Messages): PresentedMessage[] {
  const byID = new Map(current.map((message) => [message.id, message]))
  return next.map((message) => {
    const before = byID.get(message.id)
    if (!before) return message
    if (sameValue(before, message)) return before
    const blocks = message.blocks.map((block) => before.blocks.find((old) => sameValue(old, block)) ?? block)
    return { ...message, blocks }
  })
}

function sameValue(left: unknown, right: unknown): boolean {
  if (left === right) return true
  if (typeof left !== "object" || typeof right !== "object" || !left || !right) return false
  const fields = Object.entries(left)
  return (
    fields.length === Object.keys(right).length &&
    fields.every(([name, value]) => sameValue(value, Reflect.get(right, name)))
  )
}
