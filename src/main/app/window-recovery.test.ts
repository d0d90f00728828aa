/*
 * Sends window events through a test shell and checks the diagnostic codes, the dialogs and the
 * relaunch calls that follow.
 */
import { setImmediate as settled } from "node:timers/promises"
import { expect, test } from "vitest"
import { createTestShell } from "../testing/shell.ts"
import { wireWindowRecovery } from "./window-recovery.ts"

function wired() {
  const shell = createTestShell()
  const codes: string[] = []
  wireWindowRecovery(shell, ({ code }) => void codes.push(code))
  return { shell, codes }
}

test("a failed frame and an aborted load are logged without a dialog", () => {
  const { shell, codes } = wired()
  shell.emitWindow("load-failed", { code: -2, description: "", isMainFrame: false })
  // Each event misses the dialog by one condition: the first is not the main frame, the second is
  // the aborted load.
  shell.emitWindow("load-failed", { code: -3, description: "", isMainFrame: true })
  expect(codes).toEqual(["renderer-load-failed", "renderer-load-failed"])
  expect(shell.seen.messageBoxes).toEqual([])
})

test("one dialog shows at a time, and only its first button restarts", async () => {
  const { shell, codes } = wired()
  shell.emitWindow("unresponsive")
  // Arrives while the first dialog is still unanswered, so it is logged but opens no box.
  shell.emitWindow("gone", { reason: "killed" })
  await settled()
  expect(codes).toEqual(["renderer-unresponsive", "renderer-gone"])
  expect(shell.seen.messageBoxes.map(({ buttons }) => buttons)).toEqual([["Перезапустить", "Продолжить ожидание"]])
  expect(shell.seen.calls).toEqual([])

  // The first dialog is settled by now, so the next event may open another, answered with the
  // restart button.
  shell.answers.button = 0
  shell.emitWindow("gone", { reason: "killed" })
  await settled()
  expect(shell.seen.messageBoxes[1]?.detail).toBe("Причина: killed\nКод: неизвестен")
  expect(shell.seen.calls).toEqual(["relaunch"])
})
