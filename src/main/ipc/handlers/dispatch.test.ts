// An SSH project is served by the SSH side alone, even where its path also exists on this machine.
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, test } from "vitest"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import { createApprovalModes } from "../../chat/approval/approval-mode.ts"
import { createRememberedRules } from "../../chat/approval/remembered-rules.ts"
import { localGit } from "../../git/local-git.ts"
import { localFiles } from "../../project-files/local-files.ts"
import { createTerminals } from "../../terminals/terminals.ts"
import { createTestShell } from "../../testing/shell.ts"
import { createWorktrees } from "../../worktrees/worktrees.ts"
import { registerIpc } from "../register.ts"
import { createWorkspaces } from "../workspaces.ts"
import { browserHandlers } from "./browser.ts"
import { fileHandlers } from "./files.ts"
import { gitHandlers } from "./git.ts"
import { worktreeHandlers } from "./worktrees.ts"

/**
 * Both repositories have a file `a`, with different content, so a read or write shows which side
 * was reached.
 */
const here = repository({ a: "here", "index.html": "" })
const there = repository({ a: "there" })
/**
 * The SSH project's remote path is the path of `here`, so a handler that took it for a local
 * folder would really find one. Git and files exist for the ID "stored" alone; any other ID gives
 * undefined, as for a removed project.
 */
const sshWorkspaces = {
  workspace: async () => ({ remotePath: here.path as string }) as SshWorkspaceView,
  git: async (id: string) => (id === "stored" ? localGit(there.path) : undefined),
  files: async (id: string) => (id === "stored" ? localFiles(there.path) : undefined),
}
const writeDiagnostic = () => {}
const shell = createTestShell()
/**
 * openProject rejects, so a handler that asks for a server here fails its test.
 */
const needs = {
  shell,
  sshWorkspaces,
  workspaces: createWorkspaces({ sshWorkspaces, writeDiagnostic }),
  worktrees: createWorktrees({
    terminals: createTerminals(),
    approvalModes: createApprovalModes(createRememberedRules(temporaryFolder({}))),
    writeDiagnostic,
  }),
  servers: { openProject: () => Promise.reject(new Error("No server is to be started")) },
}
// Registered once: the tests share this page and both repositories, and changes made by one test
// stay for the next.
registerIpc(shell, [fileHandlers(needs), gitHandlers(needs), worktreeHandlers(needs), browserHandlers(needs)])
const { request } = shell.openPage()
const workspace = { kind: "ssh", workspaceID: "stored" }

test("files and Git are the other side's", async () => {
  await request("files:write", { workspace, path: "a", content: "changed" })
  expect([here.text("a"), there.text("a")]).toEqual(["here", "changed"])
  // Relies on the write above: `a` is the one changed file, and it is listed with an empty patch.
  expect(await request("vcs:diff", workspace)).toMatchObject([{ file: "a", patch: "" }])
  // The short owner/repo form is stored as a full HTTPS address, read back from the repository of
  // the SSH side.
  await request("git:set-remote", { workspace, url: "owner/repo" })
  expect(there.git("remote", "get-url", "origin")).toBe("https://github.com/owner/repo.git")
})

// Here `workspace` still answers while `git` and `files` give undefined, and both channels must
// turn that into the same message.
test("a project that was removed meanwhile is not found", async () => {
  const removed = { kind: "ssh", workspaceID: "removed" }
  await expect(request("files:delete", { workspace: removed, path: "a" })).rejects.toThrow("SSH-проект не найден")
  await expect(request("git:review", removed)).rejects.toThrow("SSH-проект не найден")
})

// Questions get a quiet answer, such as false or undefined, while actions on worktrees throw.
// `here` has an index.html, so "unavailable" does not come from a missing page at that path.
test("what only local projects have is declined", async () => {
  expect(await request("files:reveal", { workspace, path: "a" })).toBe(false)
  expect(await request("browser:open-project", { workspace })).toMatchObject({ status: "unavailable" })
  expect(await request("git:worktrees", workspace)).toBeUndefined()
  await expect(request("git:create-worktree", { workspace, name: "a" })).rejects.toThrow("недоступны для SSH-проектов")
  await expect(request("git:reset-worktree", workspace)).rejects.toThrow("недоступны для SSH-проектов")
})
