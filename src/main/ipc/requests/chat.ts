// Checks what comes with a prompt. A bad attachment or document is dropped, and the rest of the prompt goes on.
import type { ModelRef, PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import { stagedFileName } from "../../chat/model/staged-documents.ts"
import { isPositiveSafeInteger } from "../../util/integers.ts"
import { isNonBlank, listInput, recordInput, refuse, textInput, trimmedInput } from "./input.ts"

export const MAX_ATTACHMENT_SIZE_BYTES = 10 * 1024 * 1024
/** All attachments of a prompt together, and also the limit of one PDF. */
const MAX_ATTACHMENTS_SIZE_BYTES = 20 * 1024 * 1024
/** Besides every image. */
const SUPPORTED_ATTACHMENT_MIMES = ["application/pdf", "text/plain"]

/** Base64 that is cut short gives a fraction, which equals no declared size. */
const dataUrlSize = (dataUrl: string) => {
  const length = dataUrl.length - dataUrl.indexOf(",") - 1
  const padding = dataUrl.endsWith("==") ? 2 : Number(dataUrl.endsWith("="))
  return (length / 4) * 3 - padding
}

const attachmentOf = (value: unknown): PromptAttachment | undefined => {
  const input = recordInput(value)
  const name = textInput(input.name)
  const mime = textInput(input.mime)
  const dataUrl = textInput(input.dataUrl)
  const { size } = input
  const limit = mime === "application/pdf" ? MAX_ATTACHMENTS_SIZE_BYTES : MAX_ATTACHMENT_SIZE_BYTES
  if (!isNonBlank(name) || !(mime.startsWith("image/") || SUPPORTED_ATTACHMENT_MIMES.includes(mime))) return undefined
  if (!dataUrl.startsWith(`data:${mime};base64,`)) return undefined
  if (!isPositiveSafeInteger(size) || size > limit || dataUrlSize(dataUrl) !== size) return undefined
  return { name, mime, dataUrl, size }
}

export const parseAttachments = (value: unknown): PromptAttachment[] => {
  const kept: PromptAttachment[] = []
  let total = 0
  for (const attachment of listInput(value).map(attachmentOf)) {
    if (!attachment || total + attachment.size > MAX_ATTACHMENTS_SIZE_BYTES) continue
    kept.push(attachment)
    total += attachment.size
  }
  return kept
}

export const parseStagedDocuments = (value: unknown): StagedDocument[] =>
  listInput(value).flatMap((item) => {
    const input = recordInput(item)
    const name = textInput(input.name)
    const path = textInput(input.path).replaceAll("\\", "/")
    const storedName = stagedFileName(path)
    return name.length <= 255 && storedName?.toLowerCase() === name.toLowerCase() ? [{ name, path }] : []
  })

/** Nothing when the request names no model at all: the caller decides whether it needs one. */
export const contextUsageModel = (value: unknown): (ModelRef & { contextWindow?: number }) | undefined => {
  const input = recordInput(value)
  const modelID = trimmedInput(input.modelID)
  const providerID = trimmedInput(input.providerID)
  const { contextWindow } = input
  if (!modelID && !providerID) return undefined
  if (!modelID || !providerID) return refuse("Модель указана некорректно")
  if (contextWindow === undefined) return { modelID, providerID }
  if (!isPositiveSafeInteger(contextWindow)) return refuse("Контекстное окно указано некорректно")
  return { modelID, providerID, contextWindow }
}
