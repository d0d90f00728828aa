// Finding and naming projects.
import { sameWorkspace, type WorkspaceRequest, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"

export const noWorkspace: WorkspaceTarget = { kind: "local", directory: "" }

export const projectForWorkspace = <Project extends WorkspaceRequest>(
  projects: readonly Project[],
  workspace: WorkspaceTarget,
) => projects.find((project) => sameWorkspace(project.workspace, workspace))

export const projectNameFromDirectory = (directory: string) => directory.split(/[\\/]/).findLast(Boolean) ?? "Проект"
