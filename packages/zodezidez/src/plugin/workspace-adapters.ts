// The kinds of workspace that plugins add to their projects.
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { WorkspaceAdapter } from "@zodezidez-ai/plugin"

const adapters = new Map<ProjectID, Map<string, WorkspaceAdapter>>()

/** Outlives the instance that registers it. */
export const registerAdapter = (projectID: ProjectID, type: string, adapter: WorkspaceAdapter) => {
  const ofProject = adapters.get(projectID) ?? new Map<string, WorkspaceAdapter>()
  adapters.set(projectID, ofProject.set(type, adapter))
}

/** By type, in the order of their registration. */
export const pluginAdapters = (projectID: ProjectID): ReadonlyMap<string, WorkspaceAdapter> =>
  adapters.get(projectID) ?? new Map()
