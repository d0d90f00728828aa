// What the chat says below an answer that was not ended by the model itself.
import type { NoticeBlock } from "../../../bridge/records/chat.ts"
import { STANDSTILL } from "../../util/api-error.ts"
import { fieldsOf, type Loose } from "./loose.ts"

export function noticeOf(info: Loose): NoticeBlock | undefined {
  const own = { id: `${info.id}:notice`, type: "notice" } as const
  if (fieldsOf(info.error).name === "StandstillError") {
    return { ...own, title: "Работа остановлена", text: STANDSTILL }
  }
  if (info.role !== "assistant" || info.finish !== "length") return undefined
  return {
    ...own,
    title: "Ответ оборван",
    text: "Модель достигла предела длины одного ответа. Чтобы получить остальное, попросите её продолжить.",
  }
}
