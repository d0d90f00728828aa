// The step that every handler about a project begins with: from what the page sent to a project and its folder, and
// from there to the local or the SSH way of doing the work.
import type { ResolvedWorkspace, WorkspaceTarget } from "../../bridge/records/workspace.ts"
import { diagnosticWorkspace, type WriteDiagnostic } from "../diagnostics/record.ts"
import type { SshWorkspaceService } from "../ssh/contract.ts"
import { workspaceRef } from "./requests/workspace.ts"

export interface Routes<Answer> {
  local(directory: string): Answer | Promise<Answer>
  /** Answers nothing when the workspace is no longer stored. */
  ssh(workspaceID: string): Promise<NoInfer<Answer> | undefined>
}

export interface Workspaces {
  /** Validates a `WorkspaceTarget` and finds its folder. The disk is not asked whether a local one exists. */
  resolve(value: unknown): Promise<ResolvedWorkspace>
  /** Resolves, then takes the route of the project's kind. The local route never runs for an SSH project. */
  dispatch<Answer extends NonNullable<unknown>>(value: unknown, routes: Routes<Answer>): Promise<Answer>
}

type SshLookup = Pick<SshWorkspaceService, "workspace">

/** What the SSH service answered about a workspace; it answers nothing for one that is not stored. */
export const requireSshWorkspace = <Answer>(answer: Answer | undefined): Answer => {
  if (answer === undefined) throw new Error("SSH-проект не найден")
  return answer
}

const resolveWorkspace = async (workspace: WorkspaceTarget, ssh: SshLookup): Promise<ResolvedWorkspace> => ({
  workspace,
  directory:
    workspace.kind === "local"
      ? workspace.directory
      : requireSshWorkspace(await ssh.workspace(workspace.workspaceID)).remotePath,
})

export const createWorkspaces = (needs: { sshWorkspaces: SshLookup; writeDiagnostic: WriteDiagnostic }): Workspaces => {
  const resolve = async (value: unknown) => {
    const workspace = workspaceRef(value)
    try {
      return await resolveWorkspace(workspace, needs.sshWorkspaces)
    } catch (error) {
      needs.writeDiagnostic({
        event: "workspace-routing",
        code: "workspace-resolution-failed",
        level: "warn",
        ...diagnosticWorkspace(workspace),
      })
      throw error
    }
  }

  return {
    resolve,
    async dispatch(value, routes) {
      const { workspace, directory } = await resolve(value)
      if (workspace.kind === "local") return routes.local(directory)
      return requireSshWorkspace(await routes.ssh(workspace.workspaceID))
    },
  }
}
