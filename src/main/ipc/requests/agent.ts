// Checks the requests that steer the agent: a prompt, an approval mode, the answers to its questions.

import { imageTitle } from "../../../bridge/attachments-title.ts"
import type { PermissionReply } from "../../../bridge/records/chat.ts"
import { parseAttachments, parseStagedDocuments } from "./chat.ts"
import { isNonBlank, isOneOf, recordInput, refuse, textInput, trimmedInput } from "./input.ts"
import { sessionRequest } from "./workspace.ts"

/** The project and the model are checked later, in this order, by the handler. */
export function promptRequest(value: unknown) {
  const input = recordInput(value)
  const prompt = trimmedInput(input.prompt)
  const attachments = parseAttachments(input.attachments)
  const stagedDocuments = parseStagedDocuments(input.stagedDocuments)
  // Counted after the parsers have dropped what they reject, so a request with no text and only a
  // bad attachment is empty too. Neither refusal here is returned: the function relies on refuse
  // throwing.
  if (!prompt && attachments.length === 0 && stagedDocuments.length === 0) refuse("Сообщение пустое")
  const messageID = trimmedInput(input.messageID)
  // A missing ID has become empty text by now and fails this same test.
  if (!messageID.startsWith("msg")) refuse("Некорректный идентификатор сообщения")
  // The title falls through blank values: the given title, the prompt, the images' title, the
  // first document's name, then a fixed text. A blank effort or agent becomes undefined, while a
  // blank model or provider stays empty text for the handler to judge.
  return {
    workspace: input.workspace,
    sessionID: textInput(input.sessionID),
    clientRunID: textInput(input.clientRunID),
    title: trimmedInput(input.title) || prompt || imageTitle(attachments) || stagedDocuments[0]?.name || "Новый чат",
    messageID,
    prompt,
    attachments,
    stagedDocuments,
    modelID: trimmedInput(input.modelID),
    providerID: trimmedInput(input.providerID),
    reasoningEffort: trimmedInput(input.reasoningEffort) || undefined,
    agentID: trimmedInput(input.agentID) || undefined,
  }
}

export function messageRequest(value: unknown) {
  const chat = sessionRequest(value)
  const { messageID, partID } = recordInput(value)
  if (!isNonBlank(messageID)) return refuse("Идентификатор сообщения не указан")
  // A part ID that is blank or of the wrong type is treated as not given and does not fail the
  // request.
  return { ...chat, messageID, partID: isNonBlank(partID) ? partID : undefined }
}

export function approvalModeRequest(value: unknown) {
  const { workspace, mode } = recordInput(value)
  // The workspace is passed on unchecked; only the mode is examined here.
  return isOneOf(mode, ["ask", "approve", "full"]) ? { workspace, mode } : refuse("Неверный режим подтверждений")
}

/**
 * Shared by answers, rejections and permission replies. The caller supplies the message, so a
 * missing request ID is reported in the same words as its other faults.
 */
const interactionRequest = (value: unknown, message: string) => ({
  ...sessionRequest(value),
  requestID: textInput(recordInput(value).requestID) || refuse(message),
})

/**
 * An empty list passes, because there is no label in it to fail.
 */
const isLabels = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((label) => typeof label === "string")

export function questionAnswerRequest(value: unknown) {
  const message = "Неверный ответ на вопрос"
  const request = interactionRequest(value, message)
  const { answers } = recordInput(value)
  // One list of labels for each answer: [["a"], []] passes, but ["a"] is refused because its
  // element is not a list.
  return Array.isArray(answers) && answers.every(isLabels) ? { ...request, answers } : refuse(message)
}

export const questionRejectionRequest = (value: unknown) => interactionRequest(value, "Неверный запрос отмены вопроса")

export function permissionReplyRequest(value: unknown) {
  const failure = "Неверный ответ на запрос разрешения"
  const request = interactionRequest(value, failure)
  // The field is nested: the outer reply is a record, and its own reply holds the choice, with an
  // optional message beside it. If the outer one is missing, the choice fails the check below.
  const input = recordInput(recordInput(value).reply)
  if (!isOneOf(input.reply, ["once", "always", "reject"])) return refuse(failure)
  const message = trimmedInput(input.message)
  const reply: PermissionReply = { reply: input.reply, ...(message && { message }) }
  return { ...request, reply }
}
