// From a project that the page names to its agent server, and what the handlers of several areas do with that server.
import type { Push } from "../../bridge/channels.ts"
import type { Scope } from "../../bridge/records/common.ts"
import type { SkillActivationFailed } from "../../bridge/records/skills.ts"
import type { ResolvedWorkspace, SessionRef, WorkspaceTarget } from "../../bridge/records/workspace.ts"
import type { Account } from "../account/account.ts"
import { activateSkills } from "../chat/client/agents.ts"
import { type FileSteps, localFileSteps } from "../config-files/file-steps.ts"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import type { ServerHandle } from "../server/handle.ts"
import type { LocalServer } from "../server/local-server.ts"
import type { SshWorkspaceService } from "../ssh/contract.ts"
import type { RequestContext } from "./handler.ts"
import { requireSshWorkspace, type Workspaces } from "./workspaces.ts"

export interface ServersNeeds {
  readonly workspaces: Workspaces
  readonly localServer: Pick<LocalServer, "ensureLocalServer" | "stopServerWithOtherToken">
  readonly sshWorkspaces: Pick<SshWorkspaceService, "server" | "fileSteps" | "mirrorSkills">
  readonly account: Pick<Account, "getVeltoToken" | "authStatus">
  readonly broadcast: Push
  readonly writeDiagnostic: WriteDiagnostic
}

export interface ServedProject extends ResolvedWorkspace {
  readonly server: ServerHandle
}

export type Servers = ReturnType<typeof createServers>

export function createServers(needs: ServersNeeds) {
  const { workspaces, localServer, sshWorkspaces, account, broadcast, writeDiagnostic } = needs

  /** Resolves a `WorkspaceTarget`, and starts its server unless that runs. */
  async function openProject({ page }: RequestContext, value: unknown): Promise<ServedProject> {
    const { workspace, directory } = await workspaces.resolve(value)
    const server =
      workspace.kind === "local"
        ? await localServer.ensureLocalServer(page)
        : requireSshWorkspace(await sshWorkspaces.server(workspace.workspaceID, await account.getVeltoToken()))
    return { workspace, directory, server }
  }

  const ensureServer = async (context: RequestContext, value: unknown) => (await openProject(context, value)).server

  /** Makes the project's server see changed skill files, and tells every page. */
  async function refreshSkills(context: RequestContext, value: unknown, scope: Scope) {
    const { server, workspace, directory } = await openProject(context, value)
    if (workspace.kind === "ssh") await sshWorkspaces.mirrorSkills(workspace.workspaceID)
    await activateSkills({ server, scope, directory, writeDiagnostic })
    broadcast("skills:changed", { workspace, scope })
  }

  return {
    openProject,
    ensureServer,
    serverForSession: (context: RequestContext, chat: SessionRef) => ensureServer(context, chat.workspace),
    refreshSkills,

    /** The file system that holds the project. */
    fileSteps: async (workspace: WorkspaceTarget): Promise<FileSteps> =>
      workspace.kind === "local"
        ? localFileSteps
        : requireSshWorkspace(await sshWorkspaces.fileSteps(workspace.workspaceID)),

    /** Follows an operation on a skill's files. They stay as they are when the server does not take them up. */
    async activateSkill<Result extends { status: string; path?: string }>(
      context: RequestContext,
      workspace: WorkspaceTarget,
      scope: Scope,
      result: Result,
    ): Promise<Result | SkillActivationFailed> {
      if (result.status !== "ready") return result
      try {
        await refreshSkills(context, workspace, scope)
        return result
      } catch (error) {
        const message = (error instanceof Error && error.message) || "Не удалось активировать навык"
        return { status: "activation_failed", path: result.path ?? "", message }
      }
    },

    /**
     * After a 401 through a server. Whoever runs that may have made it up, so the account service decides: asked for
     * the status, it ends a sign-in that it refuses. Answers whether the user is signed out.
     */
    async signOutIfRefused(): Promise<boolean> {
      const { authenticated } = await account.authStatus()
      await localServer.stopServerWithOtherToken(await account.getVeltoToken())
      return !authenticated
    },
  }
}
