/** Logs what goes wrong with the window's page, and offers a restart. */

import type { WriteDiagnostic } from "../diagnostics/record.ts"
import type { Shell } from "../shell/contract.ts"
import { sayFailure } from "../shell/terminal.ts"

/**
 * Turns window events into diagnostics and, when the main frame fails to load, the page is gone or
 * it hangs, into a dialog that can relaunch the app. The handlers log before they call
 * `offerRestart`, so a problem is recorded even if a dialog is already up. Such a problem gets no
 * dialog later either, as nothing is queued.
 */
const ABORTED_LOAD = -3

export function wireWindowRecovery({ app, window, system }: Shell, writeDiagnostic: WriteDiagnostic) {
  let isBusy = false

  async function offerRestart(message: string, detail: string, refusal = "Закрыть") {
    if (isBusy) return
    isBusy = true
    try {
      // The answer is the index of the button, so the restart label has to stay first.
      if ((await system.messageBox({ message, detail, buttons: ["Перезапустить", refusal] })) === 0) app.relaunch()
    } catch (error) {
      // The handlers discard the promise, so a rejection has to end here.
      sayFailure(message, error)
    } finally {
      isBusy = false
    }
  }

  window.on("load-failed", ({ code, description, isMainFrame }) => {
    writeDiagnostic({ event: "window", code: "renderer-load-failed", level: "error" })
    if (isMainFrame && code !== ABORTED_LOAD)
      void offerRestart("Zodez Idez не удалось загрузить", `${code}: ${description}`)
  })
  window.on("gone", ({ reason, exitCode }) => {
    writeDiagnostic({
      event: "window",
      code: "renderer-gone",
      level: "error",
      ...(exitCode !== undefined && { exitCode }),
    })
    void offerRestart("Окно Zodez Idez неожиданно завершилось", `Причина: ${reason}\nКод: ${exitCode ?? "неизвестен"}`)
  })
  window.on("unresponsive", () => {
    writeDiagnostic({ event: "window", code: "renderer-unresponsive", level: "error" })
    void offerRestart(
      "Zodez Idez не отвечает",
      "Можно перезапустить приложение или продолжить ожидание.",
      "Продолжить ожидание",
    )
  })
  window.on("responsive", () => writeDiagnostic({ event: "window", code: "renderer-responsive" }))
  window.on("bridge-script-failed", () => writeDiagnostic({ event: "preload", code: "preload-error", level: "error" }))
}
