/*
 * Renders the SSH dialog in a browser against a scripted desktop and leads it from an empty form
 * through a profile and a password to a refused check and back. The listing is a promise settled
 * by hand, so the call is still under way while progress events arrive.
 */
import "../../testing/styles.ts"
import { expect, it, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { SshBrowseResult } from "../../../bridge/records/ssh.ts"
import { button } from "../../testing/button.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import SshConnectDialog from "./ssh-connect-dialog.svelte"

it("fills in a profile, insists on a password, and follows the progress of its own call only", async () => {
  const listing = Promise.withResolvers<SshBrowseResult>()
  const desktop = scriptDesktop({
    listSshConnectionProfiles: () => [{ name: "stand", host: "10.0.0.7", username: "anna", port: 2222 }],
    browseSshDirectories: () => listing.promise,
  })
  await page.viewport(900, 700)
  await render(SshConnectDialog, { connected: vi.fn(), close: vi.fn() })
  // A choice fills in what the last check has missed, without a key of the user's.
  await button("Продолжить").click()
  // Typing and clearing leaves the host empty again, and the field must still say so.
  for (const text of ["h", ""]) await page.getByLabelText("Хост").fill(text)
  await expect.element(page.getByLabelText("Хост")).toHaveProperty("validationMessage", "Заполните это поле.")
  await button("Профиль SSH: Заполнить вручную").click()
  await button(/^stand/).click()
  await button("Продолжить").click()
  await button("Пароль").click()
  await button("Проверить доступ").click()
  // The password is still empty, so the check must not have reached the desktop.
  expect(desktop.calls("browseSshDirectories")).toEqual([])

  await page.getByLabelText("Пароль", { exact: true }).fill("word")
  await button("Проверить доступ").click()
  const [request] = desktop.calls("browseSshDirectories")[0]!
  expect(request).toMatchObject({ host: "10.0.0.7", port: 2222, username: "anna", password: "word", path: "/" })
  const report = (operationID: string, stage: "connecting" | "checking-directory") =>
    desktop.emit("onSshWorkspaceEvent", { operationID, progress: { stage, remotePath: "/" } })
  // The foreign report comes second: if it were accepted, its "connecting" text would replace the
  // one expected below.
  report(request.operationID!, "checking-directory")
  report("an earlier one", "connecting")
  await expect.element(page.getByText("Проверяем выбранную папку...")).toBeVisible()

  // A refusal is a regular answer with its own message, not a rejected promise.
  listing.resolve({ status: "unavailable", message: "SSH-сервер отклонил авторизацию." })
  await expect.element(page.getByRole("alert")).toHaveTextContent("SSH-сервер отклонил авторизацию.")
  await button("Назад").click()
  // Going back puts the user on the field to correct and clears the old error.
  await expect.element(page.getByLabelText("Пароль", { exact: true })).toHaveFocus()
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument()
})
