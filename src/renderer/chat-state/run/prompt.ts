// A prompt as the user composed it, and what the page makes of it before the server has.
import { imageTitle } from "../../../bridge/attachments-title.ts"
import type { PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import type { PresentedBlock } from "../presented-message.ts"

export interface PromptContent {
  prompt: string
  attachments: PromptAttachment[]
  stagedDocuments: StagedDocument[]
}

export const isEmptyPrompt = ({ prompt, attachments, stagedDocuments }: PromptContent) =>
  !prompt.trim() && attachments.length === 0 && stagedDocuments.length === 0

/** Plain records, whatever reactive wrappers the screens handed in. */
export const copyPrompt = ({ prompt, attachments, stagedDocuments }: PromptContent): PromptContent => ({
  prompt,
  attachments: attachments.map((attachment) => ({ ...attachment })),
  stagedDocuments: stagedDocuments.map((document) => ({ ...document })),
})

export const joinPromptText = (prompt: string, extra: string) =>
  [prompt.trimEnd(), extra.trim()].filter(Boolean).join("\n\n")

/** Empty leaves the title of a new chat to the host. */
export const promptTitle = ({ prompt, attachments, stagedDocuments }: PromptContent) =>
  prompt || imageTitle(attachments) || (stagedDocuments[0]?.name ?? "")

export function buildPromptParts({ prompt, attachments, stagedDocuments }: PromptContent): PresentedBlock[] {
  const text: PresentedBlock[] = prompt ? [{ id: crypto.randomUUID(), type: "text", text: prompt }] : []
  return [...text, ...attachments.map(attachmentBlock), ...stagedDocuments.map(documentBlock)]
}

const attachmentBlock = ({ name: filename, mime, dataUrl: url }: PromptAttachment): PresentedBlock => ({
  id: crypto.randomUUID(),
  type: mime.startsWith("image/") ? "image" : "file",
  url,
  mime,
  filename,
})

const documentBlock = ({ name, path }: StagedDocument): PresentedBlock => ({
  id: crypto.randomUUID(),
  type: "document",
  filename: name,
  path,
})
