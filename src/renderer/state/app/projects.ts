// Finding and naming projects.
import { lastSegment } from "../../../bridge/last-segment.ts"
import { sameWorkspace, type WorkspaceRequest, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"

/**
 * Provides the empty local target that stands for no project, a lookup that gives undefined when
 * nothing matches, and a folder's display name with a fallback.
 */
export const noWorkspace: WorkspaceTarget = { kind: "local", directory: "" }

export const projectForWorkspace = <Project extends WorkspaceRequest>(
  projects: readonly Project[],
  workspace: WorkspaceTarget,
) => projects.find((project) => sameWorkspace(project.workspace, workspace))

export const projectNameFromDirectory = (directory: string) => lastSegment(directory) ?? "Проект"
