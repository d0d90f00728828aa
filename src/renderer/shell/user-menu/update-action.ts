// What the update button says and does in each state of the updater.
import type { UpdateStatus } from "../../../bridge/records/app.ts"

/**
 * A hidden action has no labels, so check the kind before reading them.
 */
export type UpdateAction =
  { kind: "hidden" } | { kind: "download" | "progress" | "install"; label: string; ariaLabel: string }

export function updateAction(update: UpdateStatus): UpdateAction {
  switch (update.status) {
    case "available":
      return { kind: "download", label: "Обновить", ariaLabel: `Скачать обновление версии ${update.version}` }
    case "downloading":
      return {
        kind: "progress",
        label: `Обновляем ${update.percent}%`,
        ariaLabel: `Скачиваем обновление версии ${update.version}: ${update.percent}%`,
      }
    case "downloaded":
      return {
        kind: "install",
        label: "Перезапустить",
        ariaLabel: `Перезапустить и установить обновление версии ${update.version}`,
      }
    // Shares the kind "progress" with a download, but has no percentage to tell.
    case "installing":
      return { kind: "progress", label: "Перезапуск…", ariaLabel: `Устанавливаем обновление версии ${update.version}` }
    // Covers "unavailable", the state before the host has answered, and "error": after a failed
    // step there is no button until a new status comes.
    default:
      return { kind: "hidden" }
  }
}
