// The files that a question is about, as a detail of its dialog: as many as fit.
import type { ConfirmationDetail } from "./confirmation.ts"

const MOST_LINES = 6

export function listedFiles(files: readonly string[]): ConfirmationDetail[] {
  const names = [...new Set(files)]
  if (names.length === 0) return []
  const shown = names.length > MOST_LINES ? names.slice(0, MOST_LINES - 1) : names
  const rest = names.length - shown.length
  return [
    {
      label: names.length > 1 ? "Файлы" : "Файл",
      value: [...shown, ...(rest > 0 ? [`и ещё ${rest}`] : [])].join("\n"),
    },
  ]
}
