// How host and page name a project and a chat, and the text keys under which both file what belongs to them. Keys are
// built from the fields as they stand, so two spellings of one folder are two projects.

export type LocalWorkspace = { readonly kind: "local"; readonly directory: string }
export type SshWorkspace = { readonly kind: "ssh"; readonly workspaceID: string }
export type WorkspaceTarget = LocalWorkspace | SshWorkspace

export interface WorkspaceRequest {
  readonly workspace: WorkspaceTarget
}

/** One chat of one project. */
export interface SessionRef extends WorkspaceRequest {
  readonly sessionID: string
}

/** A project with the folder that its agent server knows it by: for an SSH project, the path on the remote host. */
export interface ResolvedWorkspace extends WorkspaceRequest {
  readonly directory: string
}

/** Between the pieces of a key; no path and no id contains it. */
export const KEY_SEPARATOR = "\0"

export const workspaceKey = (workspace: WorkspaceTarget) =>
  `${workspace.kind}${KEY_SEPARATOR}${workspace.kind === "local" ? workspace.directory : workspace.workspaceID}`

/** With an empty session id this is the prefix of the keys of all chats of the project. */
export const chatKey = (chat: SessionRef) => `${workspaceKey(chat.workspace)}${KEY_SEPARATOR}${chat.sessionID}`

export const sameWorkspace = (left: WorkspaceTarget, right: WorkspaceTarget) =>
  workspaceKey(left) === workspaceKey(right)

/** While the user has chosen no project, the page works in a local one without a folder. */
export const isUsableWorkspace = (workspace: WorkspaceTarget) => workspace.kind === "ssh" || workspace.directory !== ""

export const sessionRefsEqual = (left: SessionRef, right: SessionRef) => chatKey(left) === chatKey(right)

export { chatKey as sessionRefKey, workspaceKey as workspaceRefKey }

/** The two fields that name the project, without whatever else the page's object carries. */
export const toBridgeWorkspace = (workspace: WorkspaceTarget): WorkspaceTarget =>
  workspace.kind === "local"
    ? { kind: "local", directory: workspace.directory }
    : { kind: "ssh", workspaceID: workspace.workspaceID }

export const toSessionRef = (chat: SessionRef): SessionRef => ({
  workspace: toBridgeWorkspace(chat.workspace),
  sessionID: chat.sessionID,
})

export const withWorkspaceRef = <Request extends WorkspaceRequest>(
  request: Request,
): Omit<Request, "workspace"> & WorkspaceRequest => ({ ...request, workspace: toBridgeWorkspace(request.workspace) })
