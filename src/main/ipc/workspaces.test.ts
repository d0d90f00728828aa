/*
 * Tests how a project reference becomes a folder and how work is routed by the project's kind. The
 * stubbed SSH service knows a single project, "stored", and a mock collects the diagnostics. Each
 * test builds its own set, so calls never carry over.
 */
import { expect, test, vi } from "vitest"
import type { SshWorkspaceView } from "../../bridge/records/ssh.ts"
import { createWorkspaces } from "./workspaces.ts"

const setUp = () => {
  const writeDiagnostic = vi.fn()
  // Any other ID gives `undefined`, which stands for a project that is not stored.
  const workspace = vi.fn(async (id: string) =>
    id === "stored" ? ({ remotePath: "/srv/app" } as SshWorkspaceView) : undefined,
  )
  return { writeDiagnostic, workspace, ...createWorkspaces({ sshWorkspaces: { workspace }, writeDiagnostic }) }
}

const ssh = (workspaceID: string) => ({ kind: "ssh", workspaceID })

test("an SSH project's folder is the stored one, whatever the page says", async () => {
  // The ID arrives trimmed, and "/etc" from the page has no effect.
  expect(await setUp().resolve({ ...ssh(" stored "), directory: "/etc" })).toStrictEqual({
    workspace: ssh("stored"),
    directory: "/srv/app",
  })
})

test("a project that is not stored is logged; a malformed one is not", async () => {
  const { resolve, writeDiagnostic } = setUp()
  // The directory comes without a kind, so the reference itself is refused and nothing is logged.
  await expect(resolve({ directory: "/p" })).rejects.toThrow("Некорректная ссылка на проект")
  await expect(resolve(ssh("gone"))).rejects.toThrow("SSH-проект не найден")
  expect(writeDiagnostic.mock.calls).toEqual([
    [{ event: "workspace-routing", code: "workspace-resolution-failed", level: "warn", workspaceID: "gone" }],
  ])
})

test("a local project never asks the SSH service, even when its folder reads like a stored id", async () => {
  const { dispatch, workspace } = setUp()
  const routes = { local: (directory: string) => `local ${directory}`, ssh: async (id: string) => `ssh ${id}` }
  expect(await dispatch({ kind: "local", directory: " stored " }, routes)).toBe("local  stored ")
  // The blanks matter: trimmed, this folder would equal the stored ID.
  expect(workspace).not.toHaveBeenCalled()
  expect(await dispatch(ssh("stored"), routes)).toBe("ssh stored")
})

test("an SSH project that is removed meanwhile is not served from the local disk", async () => {
  const local = vi.fn(() => "local")
  // The project is stored, but its route answers `undefined`. That has to be an error and not a
  // reason to try `local`.
  const answer = setUp().dispatch(ssh("stored"), { local, ssh: async () => undefined })
  await expect(answer).rejects.toThrow("SSH-проект не найден")
  expect(local).not.toHaveBeenCalled()
})
