// Checked copies of what the agent asks of the user: questions and permission requests.
import type {
  PermissionRequest,
  Question,
  QuestionOption,
  QuestionRequest,
  ToolCallRef,
} from "../../../bridge/records/chat.ts"
import { booleanOf, fieldsOf, type Loose, present, recordOf, textOf } from "./loose.ts"

export type InteractionKind = "question" | "permission"

/** Nothing unless every item reads. */
function listOf<Item>(value: unknown, read: (item: unknown) => Item | undefined): Item[] | undefined {
  const items = Array.isArray(value) ? value.map((item) => read(item)) : undefined
  return items?.every((item) => item !== undefined) ? (items as Item[]) : undefined
}

/** The fields that both kinds of request have. */
function requestHead(request: Loose): { id: string; sessionID: string; tool?: ToolCallRef } | undefined {
  const [id, sessionID, tool] = [textOf(request.id), textOf(request.sessionID), recordOf(request.tool)]
  if (!id || !sessionID) return undefined
  if (!tool) return { id, sessionID }
  const [messageID, callID] = [textOf(tool.messageID), textOf(tool.callID)]
  return messageID && callID ? { id, sessionID, tool: { messageID, callID } } : undefined
}

function toOption(value: unknown): QuestionOption | undefined {
  const option = fieldsOf(value)
  const [label, description] = [textOf(option.label), textOf(option.description)]
  return label && description ? { label, description } : undefined
}

function toQuestion(value: unknown): Question | undefined {
  const fields = fieldsOf(value)
  const [question, header, options] = [textOf(fields.question), textOf(fields.header), listOf(fields.options, toOption)]
  if (!question || !header || !options) return undefined
  return present({ question, header, options, multiple: booleanOf(fields.multiple), custom: booleanOf(fields.custom) })
}

export function questionRequest(request: Loose): QuestionRequest | undefined {
  const [head, questions] = [requestHead(request), listOf(request.questions, toQuestion)]
  return head && questions && { ...head, questions }
}

export function permissionRequest(request: Loose): PermissionRequest | undefined {
  const [head, permission, metadata] = [requestHead(request), textOf(request.permission), recordOf(request.metadata)]
  const [patterns, always] = [listOf(request.patterns, textOf), listOf(request.always, textOf)]
  if (!head || !permission || !metadata || !patterns || !always) return undefined
  return { ...head, permission, patterns, metadata: { ...metadata }, always }
}
