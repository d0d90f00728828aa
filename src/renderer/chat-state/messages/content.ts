// What a message shows: its text, whether it shows anything at all, and the blocks that others look for.
import type { CompactionBlock } from "../../../bridge/records/chat.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"

const isBlank = (text: string) => !/[^\s\u200b-\u200d]/.test(text)

/**
 * Blocks of other kinds count as content even with no text in them, so dropping the blank ones
 * never removes a tool call or a billing block.
 */
const isBlankBlock = (block: PresentedBlock) => block.type === "text" && isBlank(block.text)

export const visibleText = (blocks: readonly PresentedBlock[]) =>
  blocks
    .map((block) => (block.type === "text" && !block.synthetic ? block.text.trim() : ""))
    .filter(Boolean)
    .join("\n\n")

export const dropBlankTextBlocks = (blocks: readonly PresentedBlock[]) => blocks.filter((block) => !isBlankBlock(block))

/**
 * `every` holds for an empty list, so a message with neither text nor blocks shows nothing, while
 * a lone image or billing block is enough.
 */
export const hasVisibleContent = (message: Pick<PresentedMessage, "text" | "blocks">) =>
  !isBlank(message.text) || !message.blocks.every(isBlankBlock)

/**
 * `text` is derived from the blocks, so the two must change together; spreading in new blocks
 * alone would leave the old text.
 */
export const withBlocks = (message: PresentedMessage, blocks: PresentedBlock[]): PresentedMessage => ({
  ...message,
  blocks,
  text: visibleText(blocks),
})

const saysBalanceIsUsedUp = ({ blocks }: PresentedMessage) => blocks.some(({ type }) => type === "billing")

/** The page's own message that says so until the history does. */
export const isBillingNotice = (message: PresentedMessage) => message.source === "local" && saysBalanceIsUsedUp(message)

/** The failed answer that says so from then on. */
export const isUnpaidAnswer = (message: PresentedMessage) => !message.source && saysBalanceIsUsedUp(message)

export const hasCompaction = (message: PresentedMessage) => message.blocks.some(({ type }) => type === "compaction")

export const isSettledCompaction = (block: PresentedBlock) => block.type === "compaction" && block.status !== "running"

export const blocksHaveSettledCompaction = (blocks: readonly PresentedBlock[], id?: string) =>
  blocks.some((block) => isSettledCompaction(block) && (id === undefined || block.id === id))

export const withCompactionStatus = (
  block: CompactionBlock,
  summary: string,
  status: CompactionBlock["status"],
): CompactionBlock => ({ ...block, summary, status })

/**
 * Ids are not compared, since the server's copy of a prompt may have another one. Order counts,
 * and the length check catches extra blocks in `right`, which `every` would not visit.
 */
export const sameUserContent = (left: PresentedMessage, right: PresentedMessage) =>
  left.text === right.text &&
  left.blocks.length === right.blocks.length &&
  left.blocks.every((block, index) => sameUserBlock(block, right.blocks[index]))

function sameUserBlock(left: PresentedBlock, right: PresentedBlock | undefined) {
  if (left.type === "text") return right?.type === "text" && left.text === right.text
  // Blocks of other kinds never match, so a message that holds one does not even equal itself.
  if (left.type !== "image" && left.type !== "file") return false
  return (
    right?.type === left.type && left.url === right.url && left.mime === right.mime && left.filename === right.filename
  )
}
