// Checked copies of what the agent asks of the user: questions and permission requests. The agent's own texts may be
// blank: the folder of the project is an empty path, and a model leaves out what it finds needless.
import type {
  PermissionRequest,
  Question,
  QuestionOption,
  QuestionRequest,
  ToolCallRef,
} from "../../../bridge/records/chat.ts"
import { booleanOf, fieldsOf, type Loose, present, recordOf, stringOf, textOf } from "./loose.ts"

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
  const [messageID, callID] = [textOf(tool.messageID), stringOf(tool.callID)]
  return messageID && callID !== undefined ? { id, sessionID, tool: { messageID, callID } } : undefined
}

function toOption(value: unknown): QuestionOption | undefined {
  const option = fieldsOf(value)
  const [label, description] = [stringOf(option.label), stringOf(option.description)]
  if (label === undefined || description === undefined) return undefined
  // The label is the answer, so it has to say something.
  return label.trim() ? { label, description } : { label: description, description: "" }
}

function toQuestion(value: unknown): Question | undefined {
  const fields = fieldsOf(value)
  const [question, header] = [stringOf(fields.question), stringOf(fields.header)]
  const options = listOf(fields.options, toOption)
  if (question === undefined || header === undefined || !options) return undefined
  return present({ question, header, options, multiple: booleanOf(fields.multiple), custom: booleanOf(fields.custom) })
}

export function questionRequest(request: Loose): QuestionRequest | undefined {
  const [head, questions] = [requestHead(request), listOf(request.questions, toQuestion)]
  return head && questions && { ...head, questions }
}

export function permissionRequest(request: Loose): PermissionRequest | undefined {
  const [head, permission, metadata] = [requestHead(request), stringOf(request.permission), recordOf(request.metadata)]
  const [patterns, always] = [listOf(request.patterns, stringOf), listOf(request.always, stringOf)]
  if (!head || permission === undefined || !metadata || !patterns || !always) return undefined
  return { ...head, permission, patterns, metadata: { ...metadata }, always }
}
