// Projects, and the other places than a project's own directory in which its sessions can run.

export interface Project {
  readonly id: string
  /** The root directory; "/" for everything outside version control. */
  readonly worktree: string
  readonly vcs?: "git" | undefined
  readonly name?: string | undefined
  readonly icon?: { readonly url?: string | undefined; readonly color?: string | undefined } | undefined
  readonly commands?: { readonly start?: string | undefined } | undefined
  /** Epoch milliseconds. */
  readonly time: { readonly created: number; readonly updated: number; readonly initialized?: number | undefined }
  readonly sandboxes: ReadonlyArray<string>
}

export interface WorkspaceInfo {
  id: string
  /** The name under which the adapter is registered. */
  type: string
  name: string
  branch?: string | null | undefined
  directory?: string | null | undefined
  /** The adapter's own settings. */
  extra?: unknown
  projectID: string
}

export type WorkspaceListedInfo = Omit<WorkspaceInfo, "id">

/** What the call is made for. */
export interface WorkspaceAdapterContext {
  readonly instance?: { readonly directory: string; readonly worktree: string; readonly project: Project } | undefined
  readonly workspaceID?: string | undefined
}

export type WorkspaceTarget =
  | { readonly type: "local"; readonly directory: string }
  | { readonly type: "remote"; readonly url: string; readonly headers?: Readonly<Record<string, string>> | undefined }

/** Makes, finds and removes the workspaces of one kind. */
export interface WorkspaceAdapter {
  readonly name: string
  readonly description: string
  /** Completes the record before it is stored. */
  configure(info: WorkspaceInfo, context: WorkspaceAdapterContext): WorkspaceInfo | Promise<WorkspaceInfo>
  create(
    info: WorkspaceInfo,
    /** For the server that runs in the workspace. */
    environment: Readonly<Record<string, string | undefined>>,
    from: WorkspaceInfo | undefined,
    context: WorkspaceAdapterContext,
  ): void | Promise<void>
  /** The workspaces that exist, whoever made them. */
  list?(
    context: WorkspaceAdapterContext,
  ): ReadonlyArray<WorkspaceListedInfo> | Promise<ReadonlyArray<WorkspaceListedInfo>>
  remove(info: WorkspaceInfo, context: WorkspaceAdapterContext): void | Promise<void>
  /** Where requests for the workspace go. */
  target(info: WorkspaceInfo, context: WorkspaceAdapterContext): WorkspaceTarget | Promise<WorkspaceTarget>
}
