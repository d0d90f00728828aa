/** How much a prompt may carry. The host checks the same limits again when the prompt is sent. */
import type { PromptAttachment } from "../../../../bridge/records/chat.ts"

export const MIB = 1024 * 1024
export const MAX_ATTACHMENT_BYTES = 10 * MIB
export const MAX_TOTAL_BYTES = 20 * MIB
export const MAX_DOCUMENT_BYTES = 20 * MIB

export const attachmentLimit = (mime: string) => (mime === "application/pdf" ? MAX_TOTAL_BYTES : MAX_ATTACHMENT_BYTES)

export const totalSize = (attachments: readonly { size: number }[]) =>
  attachments.reduce((total, { size }) => total + size, 0)

/** Those of `offered` that fit beside `present`, taken in order. */
export function fittingAttachments(present: readonly PromptAttachment[], offered: readonly PromptAttachment[]) {
  let budget = MAX_TOTAL_BYTES - totalSize(present)
  return offered.filter(({ mime, size }) => {
    if (size > Math.min(budget, attachmentLimit(mime))) return false
    budget -= size
    return true
  })
}
