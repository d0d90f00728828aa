// The one text that is shown for an error, be it an agent server's answer or a failure of the host itself.
import { describeFileFault } from "./file-fault.ts"

const field = (value: unknown, key: string): unknown =>
  typeof value === "object" && value !== null ? (value as Record<string, unknown>)[key] : undefined

/** The database's words and the system's code; both may go on with what was being written. */
const DISK_FULL = /^(?:database or disk is full|ENOSPC)\b/

/** What the agent server is told of an answer whose connection ended too early, and when it is asked again in vain. */
const BROKEN_OFF = /^(?:Response stream ended without a finish reason\.|Failed to process successful response)$/

/** The chat's model is not one of the server's any more. The provider before its name is ours. */
const MODEL_GONE = /^Model not found: [^/]+\/(.+?)\.(?: Did you mean: .*)?$/

/** A compaction or another run is under way. The chat's identifier follows. */
const BUSY = /^Session is busy: /

const WHAT_NEXT = "Уточните задачу или попросите его продолжить."
export const STANDSTILL = `Последние шаги агента не дали ничего нового: он повторял одно и то же. ${WHAT_NEXT}`
export const FAILURES = `Последние действия агента одно за другим заканчивались ошибкой. ${WHAT_NEXT}`

const isScalar = (value: unknown) => ["string", "number", "boolean"].includes(typeof value)

export function formatApiError(error: unknown): string {
  const fault = describeFileFault(field(error, "name"), field(error, "data"))
  if (fault) return fault
  const message = [field(field(error, "data"), "message"), field(error, "message")].find(
    (value) => typeof value === "string",
  )
  if (field(error, "name") === "StandstillError") return message?.includes("failed") ? FAILURES : STANDSTILL
  const text = message ?? String([field(error, "error"), error].find(isScalar) ?? "Unknown server error")
  if (BROKEN_OFF.test(text)) return "Сервер моделей прервал ответ, не закончив его. Попросите модель продолжить."
  const [, model] = MODEL_GONE.exec(text) ?? []
  if (model) return `Модель «${model}» не найдена. Выберите другую.`
  if (BUSY.test(text)) return "Чат занят: агент ещё работает или сжимает контекст. Повторите, когда он закончит."
  return DISK_FULL.test(text) ? "На диске закончилось место. Освободите его и повторите." : text
}
