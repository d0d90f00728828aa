// The settings of an SSH project go to its host's file steps. Here they keep their files in memory.
import { existsSync } from "node:fs"
import { join, posix } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { expect, it, onTestFinished, vi } from "vitest"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import type { FileSteps } from "../../config-files/file-steps.ts"
import { startChatHost } from "../../testing/chat.ts"
import { createTestShell } from "../../testing/shell.ts"
import { registerIpc } from "../register.ts"
import { createWorkspaces } from "../workspaces.ts"
import { agentSettingsHandlers } from "./agent-settings.ts"
import { skillHandlers } from "./skills.ts"

/**
 * The reference that every request below sends. Its id matters little, as the stubbed service
 * gives the same workspace for any id.
 */
const workspace = { kind: "ssh", workspaceID: "remote" } as const

async function startHost() {
  const root = temporaryFolder()
  // Sends this machine's own settings into the temporary folder, so the tests neither read nor
  // change those of the user running them.
  vi.stubEnv("RODEZARUR_OZIRUZ_IDI", join(root, "desktop"))
  onTestFinished(() => void vi.unstubAllEnvs())
  // Stands for the host's disk. A Map keeps its keys in the order of their first write, which lets
  // the first test compare the order as well.
  const remote = new Map<string, string>()
  const files: FileSteps = {
    path: posix,
    // Deliberately different from the config folder that the server's GET /path gives. The first
    // test expects "config/zodezidez.jsonc", so using this folder instead would make it fail.
    globalConfigDirectory: async () => `${root}/host/named`,
    read: async (file) => remote.get(file),
    replace: async (file, text) => void remote.set(file, text),
    remove: async (file) => void remote.delete(file),
    // The files in memory have no links, so each path is already the real one.
    realPath: async (file) => file,
    exclusive: createKeyedQueue(),
  }
  const ssh = {
    // Only remotePath is filled in; the cast stands for the other fields, which a handler under
    // test must not rely on.
    workspace: async () => ({ remotePath: `${root}/host/project` }) as SshWorkspaceView,
    fileSteps: async () => files,
    mirrorSkills: vi.fn(async () => {}),
  }
  const { server, servers } = await startChatHost(ssh)
  // Answers for the requests made while settings are saved and applied. They must be in place
  // before the page sends its first request.
  Object.assign(server.routes, {
    "GET /path": { body: { config: `${root}/host/config` } },
    "GET /global/config": { body: {} },
    "POST /instance/dispose": { body: true },
    "POST /global/dispose": { body: true },
  })
  const writeDiagnostic = () => {}
  const needs = { servers, writeDiagnostic, workspaces: createWorkspaces({ sshWorkspaces: ssh, writeDiagnostic }) }
  const shell = createTestShell()
  // Both groups of handlers share the same servers and workspaces, as they would in one running
  // program.
  registerIpc(shell, [agentSettingsHandlers(needs), skillHandlers(needs)])
  return { root, remote, ssh, page: shell.openPage() }
}

it("writes rules and modes on the host, and nothing here", async () => {
  const { root, remote, page } = await startHost()
  await page.request("project-rules:save", { workspace, scope: "project", title: "a", content: "b" })
  await page.request("zodezidez-settings:save-mode", { workspace, scope: "global", mode: { id: "review" } })
  // Paths are taken relative to the host folder. The project rule yields its own file and then the
  // project's settings file, and the global mode yields the file in the server's config folder.
  expect([...remote.keys()].map((file) => posix.relative(`${root}/host`, file))).toEqual([
    "project/.zodezidez/rurer-evevo/a.md",
    "project/zodezidez.json",
    "config/zodezidez.jsonc",
  ])
  // Looks at the real disk: neither folder may exist there, since all writes should have gone to
  // the map.
  expect(["host", "desktop"].filter((name) => existsSync(join(root, name)))).toEqual([])
})

it("has no project skills, and a global one is active only once the host has its copy", async () => {
  const { root, ssh, page } = await startHost()
  expect(await page.request("skills:install-curated", { workspace, scope: "project", id: "wrangler" })).toEqual({
    status: "unavailable",
    message: "Навыки проекта недоступны для SSH-проектов",
  })
  // The refusal has to come before any write, so not even the folder may have been made.
  expect(existsSync(join(root, "host"))).toBe(false)
  // Fails the next copy only. The skill is still written on this machine, so the answer gives its
  // path together with the reason why it is not active.
  ssh.mirrorSkills.mockRejectedValueOnce(new Error("Нет подключения"))
  expect(await page.request("skills:install-curated", { workspace, scope: "global", id: "wrangler" })).toEqual({
    status: "activation_failed",
    path: join(root, "desktop/skill/wrangler/SKILL.md"),
    message: "Нет подключения",
  })
})
