// What is told of a session's error when it happens, and what the chat says of it from then on: below an answer that was
// not ended by the model itself.
import type { BillingBlock, NoticeBlock } from "../../../bridge/records/chat.ts"
import { formatApiError } from "../../util/api-error.ts"
import { fieldsOf, type Loose, numberOf } from "./loose.ts"

export function failureOf(error: unknown) {
  const fields = fieldsOf(error)
  const status = numberOf(fields.status) ?? numberOf(fields.statusCode) ?? numberOf(fieldsOf(fields.data).statusCode)
  const kind = fields.name === "MessageAbortedError" ? "stop" : status === 402 ? "billing" : undefined
  return { message: formatApiError(error), status, kind } as const
}

export function noticeOf(info: Loose): NoticeBlock | BillingBlock | undefined {
  const id = `${info.id}:notice`
  const failure = info.error ? failureOf(info.error) : undefined
  if (failure?.kind === "billing") return { id, type: "billing", message: failure.message }
  if (failure && failure.kind !== "stop")
    return { id, type: "notice", title: "Работа остановлена", text: failure.message }
  if (info.role !== "assistant" || info.finish !== "length") return undefined
  return {
    id,
    type: "notice",
    title: "Ответ оборван",
    text: "Модель достигла предела длины одного ответа. Чтобы получить остальное, попросите её продолжить.",
  }
}

/** For the newest message: closed by the server, but neither finished nor failed, it was left by a server that is gone. */
export function abandonedNotice(info: Loose): NoticeBlock | undefined {
  const isClosed = info.role === "assistant" && fieldsOf(info.time).completed !== undefined
  if (!isClosed || info.finish || info.error) return undefined
  return {
    id: `${info.id}:notice`,
    type: "notice",
    title: "Работа остановлена",
    text: "Агент не успел закончить: его сервер остановился или связь с ним прервалась.",
  }
}
