/*
 * Mounts the remote projects section in a browser over a scripted desktop that lists two stored
 * projects and refuses every removal. The test restores the project that is reported as hidden,
 * then confirms the removal of the other one and checks that the error shows while both rows
 * remain.
 */
import "../../testing/styles.ts"
import { expect, it, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import { button } from "../../testing/button.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import RemoteProjectsSection from "./remote-projects-section.svelte"

const stored = (workspaceID: string, remotePath: string): SshWorkspaceView => ({
  ...{ workspaceID, remotePath, directory: remotePath },
  ...{ host: "stand", port: 22, username: "anna", authentication: "key", useAgent: true },
})

it("offers to show a hidden project, and keeps the rows when a removal fails", async () => {
  scriptDesktop({
    // The rows are later looked up as "shop" and "site", so a name must come out of a path with a
    // trailing slash and out of one with backslashes.
    listSshWorkspaces: () => [stored("a", "/srv/shop/"), stored("b", "C:\\work\\site")],
    getSshWorkspaceStatus: () => ({ connected: true }),
    removeSshWorkspace: () => Promise.reject(new Error("Хранилище недоступно")),
  })
  const restoreProject = vi.fn()
  await render(RemoteProjectsSection, {
    isProjectHidden: (target) => target.kind === "ssh" && target.workspaceID === "b",
    restoreProject,
  })
  await button("Показать").click()
  expect(restoreProject).toHaveBeenCalledWith({ kind: "ssh", workspaceID: "b" })

  await button("Удалить SSH-подключение к shop").click()
  await button("Удалить подключение").click()
  await expect.element(page.getByRole("alert").getByText("Хранилище недоступно")).toBeVisible()
  // A failed removal also closes the question, so the error has to show in the section itself.
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  await expect.element(page.getByText("shop", { exact: true })).toBeVisible()
  await expect.element(page.getByText("site", { exact: true })).toBeVisible()
})
