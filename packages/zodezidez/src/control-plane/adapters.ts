// The kinds of workspace that a project has: the built-in one, and those of its plugins.
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { WorkspaceAdapter } from "@zodezidez-ai/plugin"
import { Effect } from "effect"
import { pluginAdapters } from "../plugin/workspace-adapters.ts"
import type { WorkspaceAdapterEntry } from "./workspace-record.ts"
import * as WorktreeAdapter from "./worktree-adapter.ts"

export { registerAdapter } from "../plugin/workspace-adapters.ts"

export const make = Effect.map(WorktreeAdapter.make, (worktree) => {
  const BUILTIN = new Map([["worktree", worktree]])

  /** A plugin's adapter of a built-in type takes that one's place. */
  const registeredAdapters = (projectID: ProjectID): ReadonlyMap<string, WorkspaceAdapter> =>
    new Map([...BUILTIN, ...pluginAdapters(projectID)])

  return {
    registeredAdapters,
    getAdapter: (projectID: ProjectID, type: string) => {
      const adapter = registeredAdapters(projectID).get(type)
      if (!adapter) throw new Error(`Unknown workspace adapter: ${type}`)
      return adapter
    },
    listAdapters: (projectID: ProjectID): ReadonlyArray<WorkspaceAdapterEntry> =>
      [...registeredAdapters(projectID)].map(([type, { name, description }]) => ({ type, name, description })),
  }
})

export type Adapters = Effect.Success<typeof make>
